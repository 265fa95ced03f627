// Compares a call with serializing its arguments alone. The connection leads straight to the stub, and the services do
// no more than they must, so the difference is the cost of the module.
#include "benchmarks/benchmarks.h"
#include "components/performance_tools/performance_tools.h"
#include "host/connection_base.h"
#include "host/host.h"

namespace {

using namespace yva::remoting;
using performance_tools::ILargeFilesRegistry;
using performance_tools::LargeFileInfo;
using yva::result_t;
using yva::result::Ok;

// The target of the calls. Its methods return at once, except that GetLargeFiles copies a list
// prepared in advance, so the number of files given to the constructor sets how much a reply has
// to carry.
class Registry final : public host::Service<ILargeFilesRegistry> {
public:
    explicit Registry(std::size_t files) {
        files_.resize(files);
        for (LargeFileInfo& file : files_) file.path = u"C:\\Users\\Somebody\\Videos\\holiday.mp4";
    }
    result_t GetTotalScanResult(performance_tools::TotalLargeFilesScanResult& result) override {
        // A value other than zero, so that the reply has something in it.
        result.filesCount = 7;
        return Ok;
    }
    result_t GetLargeFiles(performance_tools::file_type, std::uint32_t, std::uint32_t, bool,
                           performance_tools::sort_type, yva::vector_t<LargeFileInfo>& files) override {
        // This copy is made in both measured variants, so it doesn't show up in the difference
        // between them.
        files = files_;
        return Ok;
    }
    result_t Method2(std::uint32_t) override { return Ok; }
    result_t Method3(std::uint32_t) override { return Ok; }
    result_t Method4() override { return Ok; }
    result_t Method5(bool&, bool&) override { return Ok; }
    result_t Method6() override { return Ok; }
    result_t Method7() override { return Ok; }

private:
    yva::vector_t<LargeFileInfo> files_;
};

// The shortest way from a proxy to a stub. It is its own marshaller and the context of its calls.
class Wire final : public host::ConnectionBase {
public:
    // Set by Setup before the first call; SendReceive uses it without a check.
    yva::intrusive_ptr<IObjectStub3> stub;

    // A wire is a plain member of Setup and lives as long as that does. The counts are constant,
    // so releasing a reference can't destroy it.
    std::uint32_t AddRef() override { return 1; }
    std::uint32_t Release() override { return 1; }
    bool CarriesRopes() const override { return true; }
    using ConnectionBase::SendReceive;
    // The first argument is ignored because there is just one stub to reach. Dispatch runs on the
    // caller's thread and writes straight into the caller's reply, so nothing is copied or queued
    // in between.
    result_t SendReceive(std::uint64_t, std::uint32_t methodId, const yva::rope_v1::Node* request,
                         yva::rope_v1::Writer* reply) override {
        return stub->Dispatch(static_cast<std::uint16_t>(methodId), request, reply, static_cast<IConnection*>(this));
    }
};

// A proxy for a registry with so many files.
struct Setup {
    explicit Setup(std::size_t files) : registry(files) {
        CreationRecord record = host.services(true);
        record.connection = &wire;
        record.marshaller = &wire;
        // The context holds a pointer to the record, so the record has to stay alive until both
        // the stub and the proxy are made.
        const CreationContext context{&record, CreationContext::Kind};
        IProxyStubFactory* factory = host.FindFactory(ILargeFilesRegistry::iid);
        yva::intrusive_ptr<yva::IObject> stub;
        factory->CreateStub(ILargeFilesRegistry::iid, &context, &registry, stub.Receive());
        // The factory hands out a plain IObject, but the wire needs the interface that has
        // Dispatch. After the constructor, the reference in the wire is the one that keeps the
        // stub.
        stub->QueryInterface(IObjectStub3::iid, wire.stub.Receive());
        factory->CreateProxy(ILargeFilesRegistry::iid, &context, 1, proxy.Receive());
    }

    // The order of these members matters. They are destroyed from the last to the first: the
    // proxy, then the wire with its stub, then the registry that the stub calls, and finally the
    // host whose factory made them.
    host::Host host{host::Module{yvaGetObjectFactory, yvaCanUnloadModule}};
    Registry registry;
    Wire wire;
    yva::intrusive_ptr<ILargeFilesRegistry> proxy;
};

// The same call without the module, reduced to what can't be avoided: the serializer brings the arguments from the
// variables of one side to those of the other. It takes the same blocks from the host's allocator as in a call.
class Exchange {
public:
    // The method is an index into the interface's own table, so the argument lists used here are
    // the ones that belong to the real call.
    Exchange(Setup& setup, std::size_t method)
        : services_(setup.host.services(true)), signature_(*ILargeFilesRegistry::remoting.methods[method].signature) {}

    // Slot 0 is for the result code and the arguments follow from slot 1 in the order of the
    // method's parameters; for Method2 that makes two slots in use. The slots refer to the
    // variables, so these have to outlive Run, and their order and types have to match the
    // signature.
    template <class... P>
    void Bind(ArgumentSlot* slots, result_t& result, P&... arguments) {
        ArgumentSlot* slot = slots;
        slot->value = &result;
        (Transfer<P>::Bind(*++slot, arguments), ...);
    }
    // The request has to arrive before the call and the reply can leave only after it. In Number,
    // for example, received is 0 at first, becomes 7 through the first Carry, and is then what
    // Method2 gets; the second Carry brings the answer back to result.
    template <class Call>
    void Run(Call call) {
        Carry(caller, target, signature_.sentRequest);
        call();
        Carry(target, caller, signature_.sentReply);
    }

    // One more than the largest number of arguments, for the result code in slot 0.
    ArgumentSlot caller[1 + maximumArguments], target[1 + maximumArguments];

private:
    void Carry(ArgumentSlot* from, ArgumentSlot* to, const yva::TypeDescriptor* list) {
        std::uint8_t* data = nullptr;
        std::uint32_t size = 0;
        services_.serializer->Serialize(from, list, services_.allocator, &data, &size);
        // The range is fixed before Deserialize gets the address of size, so a change to size
        // there can't affect what is read.
        const ByteRange range{data, data + size};
        ISerializer::Target destination{to, list, nullptr};
        services_.serializer->Deserialize(&range, &destination, &size, ISerializer::ReadArguments);
        // The block came from the same allocator and belongs to this function. A null pointer
        // means that there is nothing to give back.
        if (data) services_.allocator->Free(data);
    }

    CreationRecord services_;
    const Signature& signature_;
};

// Measures a call with and without the module.
struct Number {
    // The index of the method in the table, counted from 0: GetTotalScanResult is 0, GetLargeFiles
    // is 1 and Method2 is 2. It has to name the method that Whole and Alone call.
    static constexpr std::size_t method = 2, files = 0;
    static result_t Whole(Setup& setup) { return setup.proxy->Method2(7); }
    static void Alone(Setup& setup, Exchange& exchange) {
        std::uint32_t sent = 7, received = 0;
        result_t result = Ok, answer = Ok;
        exchange.Bind(exchange.caller, result, sent);
        exchange.Bind(exchange.target, answer, received);
        exchange.Run([&] { answer = setup.registry.Method2(received); });
    }
};
struct Record {
    static constexpr std::size_t method = 0, files = 0;
    using Result = performance_tools::TotalLargeFilesScanResult;
    static result_t Whole(Setup& setup) {
        Result total;
        return setup.proxy->GetTotalScanResult(total);
    }
    static void Alone(Setup& setup, Exchange& exchange) {
        Result total, found;
        result_t result = Ok, answer = Ok;
        exchange.Bind(exchange.caller, result, total);
        exchange.Bind(exchange.target, answer, found);
        exchange.Run([&] { answer = setup.registry.GetTotalScanResult(found); });
    }
};
struct Records {
    static constexpr std::size_t method = 1, files = 1000;
    static result_t Whole(Setup& setup) {
        // A new list for each round, as in Alone, so that filling an empty list is part of the
        // time in both variants.
        yva::vector_t<LargeFileInfo> total;
        return setup.proxy->GetLargeFiles({}, 0, 0, true, {}, total);
    }
    static void Alone(Setup& setup, Exchange& exchange) {
        yva::vector_t<LargeFileInfo> total, found;
        performance_tools::file_type type = {};
        performance_tools::sort_type order = {};
        std::uint32_t first = 0, count = 0;
        bool ascending = true;
        result_t result = Ok, answer = Ok;
        // The inputs are the same variables on both sides, because the call doesn't change them.
        // The list needs one variable for each side, or the reply would be read into the list that
        // it was written from.
        exchange.Bind(exchange.caller, result, type, first, count, ascending, order, total);
        exchange.Bind(exchange.target, answer, type, first, count, ascending, order, found);
        exchange.Run([&] { answer = setup.registry.GetLargeFiles(type, first, count, ascending, order, found); });
    }
};

// Serializing alone is registered first, which makes it the measure for the other: with 100 ns for
// it and 250 ns for the whole call, the table shows a ratio of 2.50. The setup is made outside the
// loops and isn't timed.
template <class Call>
void Register(const std::string& name) {
    AddBenchmark(name + "/serializing alone", [](benchmark::State& state) {
        Setup setup(Call::files);
        Exchange exchange(setup, Call::method);
        for (auto _ : state) Call::Alone(setup, exchange);
    });
    AddBenchmark(name + "/the whole call", [](benchmark::State& state) {
        Setup setup(Call::files);
        for (auto _ : state) {
            if (Call::Whole(setup) != Ok) Fail("the call failed");
        }
    });
}

// Gets records, not zeros: only a reply with something in it shows whether threads wait for each other over its memory.
void RegisterThreads() {
    const auto call = [](benchmark::State& state, Setup& setup) {
        for (auto _ : state) {
            if (Record::Whole(setup) != Ok) Fail("the call failed");
        }
    };
    const auto onOneProxy = [=](benchmark::State& state) {
        // Being static, it is made once by the first thread that gets here while the others wait,
        // and then shared by them. The run with one thread uses the same setup.
        static Setup setup(0);
        call(state, setup);
    };
    const auto onTheirOwn = [=](benchmark::State& state) {
        Setup setup(0);
        call(state, setup);
    };
    // A thread that sleeps while it waits for another uses no CPU time, so the real time has to
    // decide how long these run.
    AddBenchmark("calls with a record on many threads/one thread", onOneProxy)->UseRealTime();
    AddBenchmark("calls with a record on many threads/eight, on one proxy", onOneProxy)->Threads(8)->UseRealTime();
    AddBenchmark("calls with a record on many threads/eight, hosts of their own", onTheirOwn)
        ->Threads(8)
        ->UseRealTime();
}

// The initializer registers the benchmarks before main runs them, so main.cpp needs no list of
// them. The value itself is of no interest.
[[maybe_unused]] const bool registered = [] {
    Register<Number>("a call with one number");
    Register<Record>("a call with a record of seven members");
    Register<Records>("a call with 1,000 records in its reply");
    RegisterThreads();
    return true;
}();

}  // namespace
