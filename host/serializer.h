#pragma once

#include "host/services.h"
#include "serialization/registry.h"
#include "yva/util/rtl_impl/remote/host_services.h"

namespace host {

// Turns described values into bytes and back, by walking through field tables. Numbers are little-endian, sequences
// start with their length, and values that may be missing start with a byte that says whether they are there. Any bytes
// can be read: the result is a value or a failure.
class Serializer final : public Service<yva::remoting::ISerializer> {
public:
    // The provider finds the descriptors of records whose type is known only by its id.
    Serializer(yva::IMetaInfoProvider& provider, yva::IAllocator& allocator)
        : provider_(provider), allocator_(allocator) {}

    result_t SerializeInto(const Target* source, std::uint32_t reserved, std::uint8_t** buffer, std::uint32_t* size,
                           std::uint32_t flags) override;
    result_t Serialize(const void* object, const yva::TypeDescriptor* type, yva::IAllocator* allocator,
                       std::uint8_t** data, std::uint32_t* size) override;
    result_t Deserialize(const yva::remoting::ByteRange* data, Target* target, std::uint32_t* size,
                         std::uint32_t flags) override;

private:
    yva::IMetaInfoProvider& provider_;
    yva::IAllocator& allocator_;  // for records that are made while reading
};

}  // namespace host
