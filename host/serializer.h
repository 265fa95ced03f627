#pragma once

#include "host/services.h"
#include "serialization/registry.h"
#include "yva/util/rtl_impl/remote/host_services.h"

namespace host {

// Turns whatever a descriptor describes into bytes and back, by walking field tables; it knows no type of its own.
// Numbers are little-endian, sequences start with their length, and what may be missing with a byte that tells whether
// it is there. Reading takes nothing for granted: any bytes give a value or a result code.
class Serializer final : public Service<yva::remoting::ISerializer> {
public:
    // The provider finds the descriptors of records that are known only by their type id.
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
