#include <gtest/gtest.h>

#include <bit>

#include "serialization/variant_value.h"
#include "yva/util/rtl_impl/remote/priority.h"
#include "yva/util/rtl_impl/remote/proxy_stub_factory.h"

// What hosts were built with, apart from the definitions: the order of methods, ids and codes, and the places of
// members. The other tests and the module share the headers that say this, so nothing else would notice a change. These
// values never change; new ones can be added.
namespace {

using namespace yva;
using namespace yva::remoting;
using Numbers = std::vector<std::size_t>;

// In the C++ ABI of this platform, a pointer to a virtual method is its offset in the virtual table plus 1.
template <class... Methods>
void ExpectOrder(const char* interface, std::size_t first, Methods... methods) {
    for (const std::size_t place : {std::bit_cast<std::array<std::size_t, 2>>(methods)[0]...}) {
        EXPECT_EQ(place, 1 + first++ * sizeof(void*)) << interface;
    }
}

TEST(BinaryInterfaceTest, MethodsKeepTheirOrder) {
    ExpectOrder("IObject", 0, &IObject::AddRef, &IObject::Release, &IObject::QueryInterface);
    ExpectOrder("IServiceLocator", 3, &IServiceLocator::GetService);
    ExpectOrder("IAllocator", 3, &IAllocator::Allocate, &IAllocator::Unused, &IAllocator::Free);
    ExpectOrder("ITracer", 3, &ITracer::Open, &ITracer::Commit);
    ExpectOrder("IObjectFactory", 3, &IObjectFactory::CreateInstance);

    using Operations = SerObjDescriptorHelper;
    ExpectOrder("SerObjDescriptorHelper", 0, &Operations::Construct, &Operations::Create, &Operations::Destroy,
                &Operations::Assign, &Operations::Move);
    using Elements = SerVectorHelper;
    ExpectOrder("SerVectorHelper", 0, &Elements::Resize, &Elements::GetSize, &Elements::GetElement,
                &Elements::GetElementDescriptor, &Elements::GetElementSize);
    using Registry = IStructMetaInfoRegistry;
    ExpectOrder("IStructMetaInfoRegistry", 3, &Registry::EnumerateSerIds, &Registry::GetDescriptor,
                &Registry::Reserved1, &Registry::Reserved2);
    ExpectOrder("IMetaInfoProvider", 3, &IMetaInfoProvider::GetDescriptor, &IMetaInfoProvider::Reserved1,
                &IMetaInfoProvider::Reserved2);

    ExpectOrder("IChunkVisitor", 0, &rope_v1::IChunkVisitor::Visit);
    using Marshaller = IObjectMarshaller;
    ExpectOrder("IObjectMarshaller", 3, &Marshaller::CreateStubHandle, &Marshaller::MarshalObject, &Marshaller::Unused1,
                &Marshaller::Unused2, &Marshaller::CreateProxy, &Marshaller::UnmarshalObject, &Marshaller::Unused3,
                &Marshaller::OfferFinalRelease);
    ExpectOrder("ISerializer", 3, &ISerializer::SerializeInto, &ISerializer::Serialize, &ISerializer::Deserialize);
    ExpectOrder("IConnection", 3, &IConnection::Unused1, &IConnection::Unused2, &IConnection::SendReceive,
                &IConnection::ReleaseHandle);
    ExpectOrder("IObjectHandles", 3, &IObjectHandles::CreateHandle, &IObjectHandles::Unused1, &IObjectHandles::Unused2,
                &IObjectHandles::CreateProxy);
    ExpectOrder("IRopeChannel", 3, &IRopeChannel::SendReceive);
    ExpectOrder("IImpersonation", 3, &IImpersonation::Begin, &IImpersonation::End);
    ExpectOrder("IObjectStub2", 3, &IObjectStub2::Invoke, &IObjectStub2::ReleaseHeldObjects);
    ExpectOrder("IObjectStub3", 3, &IObjectStub3::Dispatch, &IObjectStub3::ReleaseHeldObjects);
    ExpectOrder("IProxyStubFactory", 3, &IProxyStubFactory::CreateProxy, &IProxyStubFactory::CreateStub);
    ExpectOrder("IProxyStubFactoryExplorer", 3, &IProxyStubFactoryExplorer::GetEntries);
    ExpectOrder("IPSFactory", 3, &IPSFactory::CreateProxy, &IPSFactory::CreateStub);
    using Interfaces = IPSFactoryRegistry;
    ExpectOrder("IPSFactoryRegistry", 3, &Interfaces::Unsupported1, &Interfaces::Unsupported2,
                &Interfaces::GetFactoryForInterface, &Interfaces::EnumerateInterfaces);
    ExpectOrder("IIO", 3, &IIO::Read, &IIO::Unsupported1, &IIO::Unsupported2, &IIO::GetPosition, &IIO::GetSize,
                &IIO::Unsupported3, &IIO::NoOperation);
}

TEST(BinaryInterfaceTest, IdsAndCodesKeepTheirValues) {
    EXPECT_EQ((Numbers{IObject::iid, IAllocator::iid, ITracer::iid, IObjectFactory::iid, IStructMetaInfoRegistry::iid,
                       IMetaInfoProvider::iid, IObjectMarshaller::iid, ISerializer::iid, IObjectHandles::iid,
                       IRopeChannel::iid, IImpersonation::iid, IObjectStub2::iid, IObjectStub3::iid, IIO::iid}),
              (Numbers{0, 0x9cca5603, 0x6ef3329b, 0x80077a33, 0xa53230cb, 0xfe7da4e6, 0xe361f249, 0x239fc1db,
                       0x0a02577c, 0x31faa9d8, 0xe4b9137d, 0x7b28a942, 0x2f49a170, 0xa}));
    EXPECT_EQ(
        (Numbers{IProxyStubFactory::iid, IProxyStubFactoryExplorer::iid, IPSFactory::iid, IPSFactoryRegistry::iid,
                 IPSFactoryRegistry2::iid, thirdServiceId, queryContextId, CreationContext::Kind}),
        (Numbers{0x0cb0db9c, 0x1058c6cd, 0x9c6d308a, 0xa96f285b, 0x75d05098, 0x7fc56a0a, 0xcb53cc21, 0x719c7543}));

    using Node = rope_v1::Node;
    EXPECT_EQ((Numbers{ISerializer::ReadArguments, ISerializer::MeasureOnly, CreationRecord::NullsSupported,
                       ITracer::Errors, ITracer::Calls, ITracer::GrowRequest, Node::RequestData, Node::SkipMark}),
              (Numbers{0x10000, 0x100, 1, 300, 800, 1000, 1, 0x80000000}));
    EXPECT_EQ(
        (Numbers{RemoteCallHeader::IndexMask, RemoteCallHeader::PriorityAttached, RemoteCallHeader::QueryInterface,
                 CallPriority::Thread, CallPriority::Io, CallPriority::Page, flags::End}),
        (Numbers{0xfff, 0x8000, 1000, 1, 2, 4, 0xffffffff}));
    EXPECT_EQ((Numbers{VariantValue::Empty, VariantValue::Value32, VariantValue::Object, VariantValue::String8,
                       VariantValue::String16, VariantValue::Struct, VariantValue::Bytes}),
              (Numbers{0, 5, 13, 14, 15, 17, 0x1007}));
}

TEST(BinaryInterfaceTest, MembersKeepTheirPlaces) {
    EXPECT_EQ((Numbers{offsetof(FieldEntry, kind), offsetof(FieldEntry, name), offsetof(FieldEntry, flags),
                       offsetof(FieldEntry, offset), offsetof(FieldEntry, size), offsetof(FieldEntry, reference)}),
              (Numbers{0, 8, 16, 20, 24, 48}));
    EXPECT_EQ(
        (Numbers{offsetof(TypeReference, kind), offsetof(TypeReference, flags), offsetof(TypeReference, size),
                 offsetof(TypeReference, inner), offsetof(TypeReference, slot), offsetof(TypeReference, operations)}),
        (Numbers{0, 8, 16, 24, 32, 40}));
    EXPECT_EQ((Numbers{offsetof(TypeDescriptor, id), offsetof(TypeDescriptor, name), offsetof(TypeDescriptor, size),
                       offsetof(TypeDescriptor, fields), offsetof(TypeDescriptor, operations)}),
              (Numbers{0, 8, 16, 24, 32}));
    using Node = rope_v1::Node;
    EXPECT_EQ((Numbers{offsetof(Node, begin), offsetof(Node, end), offsetof(Node, visit), offsetof(Node, context),
                       offsetof(Node, streamWord)}),
              (Numbers{0, 8, 16, 24, 32}));
    EXPECT_EQ(
        (Numbers{offsetof(ISerializer::Target, object), offsetof(ISerializer::Target, type),
                 offsetof(ISerializer::Target, owner), offsetof(FactoryEntry, factory), offsetof(FactoryEntry, index),
                 offsetof(FactoryEntry, iid), offsetof(CreationContext, record), offsetof(CreationContext, kind)}),
        (Numbers{0, 8, 16, 0, 8, 12, 0, 8}));
    EXPECT_EQ((Numbers{offsetof(CreationRecord, locator), offsetof(CreationRecord, allocator),
                       offsetof(CreationRecord, tracer), offsetof(CreationRecord, serializer),
                       offsetof(CreationRecord, thirdService), offsetof(CreationRecord, connection),
                       offsetof(CreationRecord, marshaller), offsetof(CreationRecord, provider),
                       offsetof(CreationRecord, attributes)}),
              (Numbers{0, 8, 16, 24, 32, 40, 48, 56, 64}));
    // A writer is its root and the vector of nodes that this leads to, followed by that of their data.
    rope_v1::Writer writer;
    ASSERT_EQ(writer.AppendCopy(std::array<std::uint8_t, 3>()), result::Ok);
    const auto* words = reinterpret_cast<void* const*>(&writer);
    EXPECT_EQ(words[sizeof(Node) / sizeof(void*)], writer.root().begin);
}

}  // namespace
