#pragma once

#include <span>

#include "serialization/type_descriptor.h"
#include "yva/rtl/id_index.h"
#include "yva/rtl/module.h"
#include "yva/rtl/vector.h"

namespace yva {

struct IStructMetaInfoRegistry : IObject {
    static constexpr std::uint32_t iid = 0xa53230cb;
    // Appends the type ids of all rows, in their order.
    virtual result_t EnumerateSerIds(vector_t<std::uint32_t>* ids) = 0;
    virtual result_t GetDescriptor(std::uint32_t serid, const TypeDescriptor** descriptor) = 0;
    virtual result_t Reserved1() = 0;
    virtual result_t Reserved2() = 0;
};

struct IMetaInfoProvider : IObject {
    static constexpr std::uint32_t iid = 0xfe7da4e6;
    virtual result_t GetDescriptor(std::uint32_t serid, const TypeDescriptor** descriptor) = 0;
    virtual result_t Reserved1() = 0;
    virtual result_t Reserved2() = 0;
};

// Finds the descriptors of a component by their type id. If an id is there twice, the first row counts.
class TypeDescriptorStaticRegistry : public Facets<IStructMetaInfoRegistry, IMetaInfoProvider> {
public:
    struct Table {
        std::span<const TypeDescriptor* const> rows;
        IdLookup ids;
    };

    TypeDescriptorStaticRegistry(IServiceLocator* locator, const Table& table)
        : allocator_(FindService<IAllocator>(locator)), table_(table) {}

    IAllocator* allocator() const { return allocator_.get(); }

    result_t EnumerateSerIds(vector_t<std::uint32_t>* ids) override;
    result_t GetDescriptor(std::uint32_t serid, const TypeDescriptor** descriptor) override;
    result_t Reserved1() override { return result::NotImplemented; }
    result_t Reserved2() override { return result::NotImplemented; }

private:
    intrusive_ptr<IAllocator> allocator_;
    const Table& table_;
};

}  // namespace yva
