#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "components/performance_tools/performance_tools.h"
#include "host/connection.h"
#include "tests/support/bytes.h"
#include "tests/support/module.h"
#include "tests/support/sampler.h"

// Everything that is needed to call any method of any interface, given only its row.
namespace test {

using namespace yva::remoting;
using yva::result_t;
using yva::result::Ok;

// An object of whatever interface it is asked for; nobody calls it.
struct AnyObject final : host::Service<yva::IObject> {
    result_t QueryInterface(std::uint32_t, void** out) override {
        *out = this;
        AddRef();
        return Ok;
    }
};

// The arguments of one call, built as a stub builds them and filled with something to recognise.
class Arguments {
public:
    Arguments(host::Host& host, const Signature& signature)
        : host_(host), signature_(signature), memory_(signature.storageSize + storageAlignment) {
        void* aligned = memory_.data();
        std::size_t space = memory_.size();
        std::align(storageAlignment, signature.storageSize, aligned, space);
        supplies_.Init(host.services(true));
        call_.emplace(supplies_, nullptr, signature, slots_, aligned);
        EXPECT_EQ(call_->Do<&ArgumentForm::prepare>(), Ok);
    }

    ArgumentSlot* slots() { return slots_ + 1; }
    result_t& result() { return call_->answer; }
    void Fill(const yva::TypeDescriptor* list) {
        Sample(slots_, list);
        for (std::size_t i = 0; i < signature_.count; ++i) {
            const RemoteArgument3& argument = signature_.arguments[i];
            ArgumentSlot& slot = slots()[i];
            if (argument.form == &forms::inObject) slot = {};
            if (argument.form == &forms::nullableValue) slot.word = 1;
            // A record of any type is one of these.
            if (argument.form != &forms::ownedRecord && argument.form != &forms::anyRecord &&
                argument.form != &forms::anyReference) {
                continue;
            }
            SetRecord(i, *host_.FindType(argument.id != 0 ? argument.id : anyType));
            if (argument.form != &forms::anyReference) continue;
            auto& kept = *static_cast<KeptReference*>(slot.value);
            kept.reference = {kept.record.object(), kept.record.serid(), {}};
        }
    }
    // For an argument that may be a record of several types.
    void SetRecord(std::size_t index, const yva::TypeDescriptor& type) {
        ArgumentSlot& slot = slots()[index];
        auto& record = *static_cast<yva::any_struct_t*>(slot.value);
        record = yva::any_struct_t::Create(type, nullptr, &host_.allocator);
        Sample(record.object(), &type);
        slot.word = type.id;
    }
    void SetObject(std::size_t index, yva::IObject& object) { slots()[index].value = &object; }
    // Leaves an argument out, if the method can do without it.
    bool SetNull(std::size_t index) {
        const RemoteArgument3& argument = signature_.arguments[index];
        const ArgumentForm* form = argument.form;
        void*& value = slots()[index].value;
        if (form == &forms::nullableRecord) {
            static_cast<yva::any_ref_t*>(value)->record = nullptr;
        } else if (form == &forms::text) {
            static_cast<yva::vector_t<std::uint8_t>*>(value)->clear();
        } else if (form == &forms::nullableValue) {
            slots()[index].word = 0;
            if (argument.storage->destroy) argument.storage->destroy(value);
            call_->Construct(argument);
        } else if (form == &forms::inObject || form == &forms::outObject) {
            value = nullptr;
        } else {
            return false;
        }
        return true;
    }
    std::string Bytes(const yva::TypeDescriptor* list) {
        std::string bytes;
        EXPECT_EQ(Write(*host_.services(true).serializer, host_.allocator, slots_, *list, bytes), Ok);
        return bytes;
    }

private:
    static constexpr std::uint32_t anyType = performance_tools::LargeFileInfo::serid;

    void Sample(void* record, const yva::TypeDescriptor* type) {
        Sampler(*host_.services(true).provider, host_.allocator, nullptr)
            .Record(static_cast<std::uint8_t*>(record), type);
    }

    host::Host& host_;
    const Signature& signature_;
    std::vector<std::byte> memory_;
    ArgumentSlot slots_[1 + maximumArguments];
    ArgumentsAbstractionSupplies supplies_;
    std::optional<CallAbstraction6> call_;
};

// A connection where calls end: it keeps the request, and answers with a prepared reply.
class RecordingConnection final : public host::ConnectionBase {
public:
    explicit RecordingConnection(AnyObject& object) : object_(object) {}

    std::string reply;
    std::vector<std::string> pieces;  // the reply, if it comes as a rope
    bool keepsProxies = false;        // takes over the end of its proxies
    bool throws = false;              // when it is asked for that

    int calls = 0;
    std::uint16_t methodId = 0;
    std::string request;
    std::string identity;
    int objects = 0;
    // Runs while a call is here, with the handle of its proxy; only then the last object that came is kept.
    std::function<void(std::uint64_t handle)> meanwhile;
    std::pair<std::uint32_t, yva::intrusive_ptr<yva::IObject>> lastObject;  // and its interface
    DestroyProxy destroy = nullptr;                                         // of the last proxy that was released

    bool CarriesRopes() const override { return !pieces.empty(); }
    result_t SendReceive(std::uint64_t, std::uint32_t, const yva::rope_v1::Node*,
                         yva::rope_v1::Writer* answer) override {
        for (const std::string& piece : pieces) {
            answer->AppendCopy({reinterpret_cast<const std::uint8_t*>(piece.data()), piece.size()});
        }
        return Ok;
    }
    result_t SendReceive(std::uint64_t handle, std::uint16_t id, std::uint64_t size, const std::uint8_t* data,
                         yva::vector_t<std::uint8_t>* answer) override {
        ++calls;
        methodId = id;
        request.assign(reinterpret_cast<const char*>(data), size);
        identity = host::CurrentIdentity();
        if (meanwhile) meanwhile(handle);
        answer->resize(reply.size());
        std::copy(reply.begin(), reply.end(), answer->begin());
        return Ok;
    }
    result_t MarshalObject(std::uint32_t iid, void* object, std::uint64_t* handle) override {
        ++objects;
        if (meanwhile) lastObject = {iid, yva::intrusive_ptr(static_cast<yva::IObject*>(object))};
        *handle = 7;
        return Ok;
    }
    result_t UnmarshalObject(std::uint64_t, std::uint32_t, void** object) override {
        return object_.QueryInterface(0, object);
    }
    result_t OfferFinalRelease(std::uint64_t, DestroyProxy offered) override {
        destroy = offered;
        if (throws) throw std::bad_alloc();
        return keepsProxies ? yva::result::False : Ok;
    }

private:
    AnyObject& object_;
};

// A proxy whose calls end on a recording connection. Its handle there is the id of its interface.
inline yva::intrusive_ptr<yva::IObject> MakeProxy(host::Host& host, RecordingConnection& recorder, std::uint32_t iid,
                                                  const host::ConnectionOptions& options) {
    CreationRecord record = host.services(options.nulls);
    record.connection = &recorder;
    record.marshaller = &recorder;
    const CreationContext context{&record, CreationContext::Kind};
    yva::intrusive_ptr<yva::IObject> proxy;
    host.FindFactory(iid)->CreateProxy(iid, &context, iid, proxy.Receive());
    return proxy;
}

// Calls any interface: a proxy calls a stub through a connection, and the target of the stub is a second proxy, whose
// calls end on a recording connection.
class Relay {
public:
    Relay(host::Host& host, const ProxyStubTableRow& interface, const host::ConnectionOptions& options)
        : recorder(object), target_(MakeProxy(host, recorder, interface.iid, options)), connection(host, options) {
        std::uint64_t handle = 0;
        connection.server.MarshalObject(interface.iid, target_.get(), &handle);
        connection.client.UnmarshalObject(handle, interface.iid, proxy.Receive());
    }

    AnyObject object;
    RecordingConnection recorder;

private:
    yva::intrusive_ptr<yva::IObject> target_;

public:
    host::Connection connection;
    yva::intrusive_ptr<yva::IObject> proxy;
};

}  // namespace test
