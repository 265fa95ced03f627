#pragma once

#include <gtest/gtest.h>

#include <string>

#include "yva/util/rtl_impl/remote/host_services.h"

// Records of any type as the bytes that a serializer makes of them.
namespace test {

inline yva::result_t Write(yva::remoting::ISerializer& serializer, yva::IAllocator& allocator, const void* record,
                           const yva::TypeDescriptor& type, std::string& bytes) {
    std::uint8_t* data = nullptr;
    std::uint32_t size = 0;
    const yva::result_t code = serializer.Serialize(record, &type, &allocator, &data, &size);
    bytes.assign(reinterpret_cast<char*>(data), size);
    allocator.Free(data);
    return code;
}

// What can be read takes all of the bytes.
inline yva::result_t Read(yva::remoting::ISerializer& serializer, const std::string& bytes, void* record,
                          const yva::TypeDescriptor& type) {
    const auto* data = reinterpret_cast<const std::uint8_t*>(bytes.data());
    const yva::remoting::ByteRange range{data, data + bytes.size()};
    yva::remoting::ISerializer::Target target{record, &type, nullptr};
    auto size = static_cast<std::uint32_t>(bytes.size());
    const yva::result_t code = serializer.Deserialize(&range, &target, &size, 0);
    EXPECT_EQ(size, bytes.size());
    return code;
}

}  // namespace test
