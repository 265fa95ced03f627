#include <gtest/gtest.h>

#include <bit>
#include <cstring>

#include "components/amsi/scan_settings.h"
#include "components/app_core/handmade_calls.h"
#include "components/app_core/update_storage.h"
#include "components/feature_services/installation_failure.h"
#include "components/ui_services/lists_with_numbers.h"
#include "host/services.h"
#include "serialization/variant_value.h"
#include "yva/util/rtl_impl/remote/priority.h"
#include "yva/util/rtl_impl/remote/proxy_stub_factory.h"

// What hosts were built with, apart from the definitions: methods with their places and parameters, ids and codes, and
// the places of members. The other tests and the module share the headers that say this, so nothing else would notice a
// change. These values never change; new ones can be added.
namespace {

using namespace yva;
using namespace yva::remoting;
using Numbers = std::vector<std::size_t>;

constexpr char advice[] = " isn't what hosts that exist were built with. They would crash: restore it.";

// What a value looks like from outside: the size of a number, and a star before what a pointer leads to.
template <class T>
std::string Shape() {
    if constexpr (std::is_pointer_v<T> || std::is_reference_v<T>) {
        return "*" + Shape<std::remove_pointer_t<std::remove_reference_t<T>>>();
    } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
        return std::to_string(sizeof(T));
    } else {
        return "";
    }
}
template <class Result, class... P>
std::string ShapeOf(Result (*)(P...)) {
    std::string text = Shape<Result>() + "(";
    ((text += (text.back() == '(' ? "" : ", ") + Shape<P>()), ...);
    return text + ")";
}
template <class Interface, class Result, class... P>
std::string ShapeOf(Result (Interface::*)(P...)) {
    return ShapeOf(static_cast<Result (*)(P...)>(nullptr));
}
template <class Interface, class Result, class... P>
std::string ShapeOf(Result (Interface::*)(P...) const) {
    return ShapeOf(static_cast<Result (*)(P...)>(nullptr));
}

// Each method is given by its place in the virtual table, its result and its parameters.
template <class... Methods>
void ExpectMethods(const char* interface, const std::string& expected, Methods... methods) {
    // In the C++ ABI of this platform, a pointer to a virtual method is its offset in the virtual table plus 1.
    const auto place = [](auto method) { return std::bit_cast<std::array<std::size_t, 2>>(method)[0] / sizeof(void*); };
    std::string text;
    ((text += (text.empty() ? "" : "  ") + std::to_string(place(methods)) + ": " + ShapeOf(methods)), ...);
    EXPECT_EQ(text, expected) << interface << advice;
}
void ExpectNumbers(const char* what, const Numbers& numbers, const Numbers& expected) {
    EXPECT_EQ(numbers, expected) << what << advice;
}

TEST(BinaryInterfaceTest, MethodsKeepTheirPlacesAndParameters) {
    ExpectMethods("IObject", "0: 4()  1: 4()  2: 4(4, **)", &IObject::AddRef, &IObject::Release,
                  &IObject::QueryInterface);
    ExpectMethods("IServiceLocator", "3: 4(4, 4, **)", &IServiceLocator::GetService);
    ExpectMethods("IAllocator", "3: *(8)  4: *()  5: (*)", &IAllocator::Allocate, &IAllocator::Unused,
                  &IAllocator::Free);
    ExpectMethods("ITracer", "3: 4(4, *, 8)  4: 4(*1, 8)", &ITracer::Open, &ITracer::Commit);
    ExpectMethods("IObjectFactory", "3: 4(*, 4, **)", &IObjectFactory::CreateInstance);

    using Operations = SerObjDescriptorHelper;
    ExpectMethods("SerObjDescriptorHelper", "0: (*, *)  1: *(*, *)  2: (*)  3: (*, *)  4: 1(*, *)",
                  &Operations::Construct, &Operations::Create, &Operations::Destroy, &Operations::Assign,
                  &Operations::Move);
    using Elements = SerVectorHelper;
    ExpectMethods("SerVectorHelper", "0: 4(*, 4)  1: 4(*, *4)  2: 4(*, 4, **)  3: 4(**)  4: 4(*4)", &Elements::Resize,
                  &Elements::GetSize, &Elements::GetElement, &Elements::GetElementDescriptor,
                  &Elements::GetElementSize);
    using Registry = IStructMetaInfoRegistry;
    ExpectMethods("IStructMetaInfoRegistry", "3: 4(*)  4: 4(4, **)  5: 4()  6: 4()", &Registry::EnumerateSerIds,
                  &Registry::GetDescriptor, &Registry::Reserved1, &Registry::Reserved2);
    ExpectMethods("IMetaInfoProvider", "3: 4(4, **)  4: 4()  5: 4()", &IMetaInfoProvider::GetDescriptor,
                  &IMetaInfoProvider::Reserved1, &IMetaInfoProvider::Reserved2);

    ExpectMethods("IChunkVisitor", "0: (*1, *1, 4)", &rope_v1::IChunkVisitor::Visit);
    using Marshaller = IObjectMarshaller;
    ExpectMethods("IObjectMarshaller",
                  "3: 4(4, *, *8)  4: 4(4, *, *8)  5: 4()  6: 4()  7: 4(8, 4, **)  8: 4(8, 4, **)  9: 4()  10: 4(8, *)",
                  &Marshaller::CreateStubHandle, &Marshaller::MarshalObject, &Marshaller::Unused1, &Marshaller::Unused2,
                  &Marshaller::CreateProxy, &Marshaller::UnmarshalObject, &Marshaller::Unused3,
                  &Marshaller::OfferFinalRelease);
    ExpectMethods("ISerializer", "3: 4(*, 4, **1, *4, 4)  4: 4(*, *, *, **1, *4)  5: 4(*, *, *4, 4)",
                  &ISerializer::SerializeInto, &ISerializer::Serialize, &ISerializer::Deserialize);
    ExpectMethods("IConnection", "3: 4()  4: 4()  5: 4(8, 2, 8, *1, *)  6: 4(8, 4)", &IConnection::Unused1,
                  &IConnection::Unused2, &IConnection::SendReceive, &IConnection::ReleaseHandle);
    ExpectMethods("IObjectHandles", "3: 4(4, *, *8)  4: 4()  5: 4()  6: 4(8, *, 4, **)", &IObjectHandles::CreateHandle,
                  &IObjectHandles::Unused1, &IObjectHandles::Unused2, &IObjectHandles::CreateProxy);
    ExpectMethods("IRopeChannel", "3: 4(8, 4, *, *)", &IRopeChannel::SendReceive);
    ExpectMethods("IImpersonation", "3: 4()  4: 4()", &IImpersonation::Begin, &IImpersonation::End);
    ExpectMethods("IObjectStub2", "3: 4(2, *1, 4, *, *)  4: 4()", &IObjectStub2::Invoke,
                  &IObjectStub2::ReleaseHeldObjects);
    ExpectMethods("IObjectStub3", "3: 4(2, *, *, *)  4: 4()", &IObjectStub3::Dispatch,
                  &IObjectStub3::ReleaseHeldObjects);
    ExpectMethods("IProxyStubFactory", "3: 4(4, *, 8, **)  4: 4(4, *, *, **)", &IProxyStubFactory::CreateProxy,
                  &IProxyStubFactory::CreateStub);
    ExpectMethods("IProxyStubFactoryExplorer", "3: 4(*)", &IProxyStubFactoryExplorer::GetEntries);
    ExpectMethods("IPSFactory", "3: 4(4, *, 8, **)  4: 4(4, *, **)", &IPSFactory::CreateProxy, &IPSFactory::CreateStub);
    using Interfaces = IPSFactoryRegistry;
    ExpectMethods("IPSFactoryRegistry", "3: 4()  4: 4()  5: 4(4, **)  6: 4(*)", &Interfaces::Unsupported1,
                  &Interfaces::Unsupported2, &Interfaces::GetFactoryForInterface, &Interfaces::EnumerateInterfaces);
    ExpectMethods("IStorageState", "3: 4(*)", &app_core::IStorageState::Save);
    ExpectMethods("IStorageRestorer", "3: 4(*, **)", &app_core::IStorageRestorer::Restore);
    ExpectMethods("IIO", "3: 4(*1, 4, *4)  4: 4()  5: 4()  6: 4(*8)  7: 4(*8)  8: 4()  9: 4()", &IIO::Read,
                  &IIO::Unsupported1, &IIO::Unsupported2, &IIO::GetPosition, &IIO::GetSize, &IIO::Unsupported3,
                  &IIO::NoOperation);
}

TEST(BinaryInterfaceTest, IdsAndCodesKeepTheirValues) {
    ExpectNumbers("the id of an interface",
                  {IObject::iid, IAllocator::iid, ITracer::iid, IObjectFactory::iid, IStructMetaInfoRegistry::iid,
                   IMetaInfoProvider::iid, IObjectMarshaller::iid, ISerializer::iid, IObjectHandles::iid,
                   IRopeChannel::iid, IImpersonation::iid, IObjectStub2::iid, IObjectStub3::iid, IIO::iid},
                  {0, 0x9cca5603, 0x6ef3329b, 0x80077a33, 0xa53230cb, 0xfe7da4e6, 0xe361f249, 0x239fc1db, 0x0a02577c,
                   0x31faa9d8, 0xe4b9137d, 0x7b28a942, 0x2f49a170, 0xa});
    ExpectNumbers("the id of a factory's interface or of a context",
                  {IProxyStubFactory::iid, IProxyStubFactoryExplorer::iid, IPSFactory::iid, IPSFactoryRegistry::iid,
                   IPSFactoryRegistry2::iid, thirdServiceId, queryContextId, CreationContext::Kind},
                  {0x0cb0db9c, 0x1058c6cd, 0x9c6d308a, 0xa96f285b, 0x75d05098, 0x7fc56a0a, 0xcb53cc21, 0x719c7543});
    ExpectNumbers("the id of an interface of app_core",
                  {app_core::IStorageState::iid, app_core::IUpdateServices::iid, app_core::IStorageRestorer::iid,
                   app_core::handmadeMethodId},
                  {0x122d3d95, 0x84b5bc07, 0x868fc331, 1001});

    using Node = rope_v1::Node;
    ExpectNumbers("a flag, a level or a stream",
                  {ISerializer::ReadArguments, ISerializer::MeasureOnly, CreationRecord::NullsSupported,
                   ITracer::Errors, ITracer::Calls, ITracer::GrowRequest, Node::RequestData, Node::SkipMark},
                  {0x10000, 0x100, 1, 300, 800, 1000, 1, 0x80000000});
    ExpectNumbers("a part of a method id or of a priority",
                  {RemoteCallHeader::IndexMask, RemoteCallHeader::PriorityAttached, RemoteCallHeader::QueryInterface,
                   CallPriority::Thread, CallPriority::Io, CallPriority::Page, flags::End},
                  {0xfff, 0x8000, 1000, 1, 2, 4, 0xffffffff});
    ExpectNumbers("the code of a variant",
                  {VariantValue::Empty, VariantValue::Value32, VariantValue::Object, VariantValue::String8,
                   VariantValue::String16, VariantValue::Struct, VariantValue::Bytes},
                  {0, 5, 13, 14, 15, 17, 0x1007});

    Numbers codes;
    for (const result_t code : {result::Ok,
                                result::False,
                                result::InterfaceNotSupported,
                                result::Unexpected,
                                result::OutOfMemory,
                                result::NotSupported,
                                result::NotImplemented,
                                result::BufferTooSmall,
                                result::InvalidArgument,
                                result::UnspecifiedError,
                                result::NotFound,
                                result::MethodNotFound,
                                result::InvalidVersion,
                                result::InvalidSize,
                                result::InvalidResult,
                                result::UnknownException,
                                result::NotCarried,
                                result::UnspecifiedPlatformError,
                                result::InvalidHandle,
                                result::CallFailed,
                                result::ReplyFailed}) {
        codes.push_back(static_cast<std::uint32_t>(code));
    }
    ExpectNumbers("a result code", codes,
                  {0,          1,          0x80000001, 0x80000040, 0x80000041, 0x80000042, 0x80000043,
                   0x80000044, 0x80000046, 0x8000004b, 0x8000004c, 0x80000057, 0x8000005b, 0x8000005c,
                   0x80000071, 0x80000072, 0x800000c2, 0x80010100, 0x80010101, 0x80020224, 0x80020226});
}

// What an object holds, in units of 8 bytes. For members that only the object itself can reach.
Numbers Words(const auto& object) {
    Numbers words(sizeof(object) / sizeof(std::size_t));
    std::memcpy(words.data(), &object, sizeof(object));
    return words;
}
std::size_t Address(const void* place) {
    return reinterpret_cast<std::size_t>(place);
}

TEST(BinaryInterfaceTest, MembersKeepTheirPlaces) {
    ExpectNumbers("FieldEntry",
                  {offsetof(FieldEntry, kind), offsetof(FieldEntry, name), offsetof(FieldEntry, flags),
                   offsetof(FieldEntry, offset), offsetof(FieldEntry, size), offsetof(FieldEntry, reference)},
                  {0, 8, 16, 20, 24, 48});
    ExpectNumbers("TypeReference",
                  {offsetof(TypeReference, kind), offsetof(TypeReference, flags), offsetof(TypeReference, size),
                   offsetof(TypeReference, inner), offsetof(TypeReference, slot), offsetof(TypeReference, operations)},
                  {0, 8, 16, 24, 32, 40});
    ExpectNumbers("TypeDescriptor",
                  {offsetof(TypeDescriptor, id), offsetof(TypeDescriptor, name), offsetof(TypeDescriptor, size),
                   offsetof(TypeDescriptor, fields), offsetof(TypeDescriptor, operations)},
                  {0, 8, 16, 24, 32});
    using Node = rope_v1::Node;
    ExpectNumbers("Node",
                  {offsetof(Node, begin), offsetof(Node, end), offsetof(Node, visit), offsetof(Node, context),
                   offsetof(Node, streamWord)},
                  {0, 8, 16, 24, 32});
    ExpectNumbers("ISerializer::Target",
                  {offsetof(ISerializer::Target, object), offsetof(ISerializer::Target, type),
                   offsetof(ISerializer::Target, owner)},
                  {0, 8, 16});
    ExpectNumbers("FactoryEntry",
                  {offsetof(FactoryEntry, factory), offsetof(FactoryEntry, index), offsetof(FactoryEntry, iid)},
                  {0, 8, 12});
    ExpectNumbers("CreationContext", {offsetof(CreationContext, record), offsetof(CreationContext, kind)}, {0, 8});
    ExpectNumbers(
        "CreationRecord",
        {offsetof(CreationRecord, locator), offsetof(CreationRecord, allocator), offsetof(CreationRecord, tracer),
         offsetof(CreationRecord, serializer), offsetof(CreationRecord, thirdService),
         offsetof(CreationRecord, connection), offsetof(CreationRecord, marshaller), offsetof(CreationRecord, provider),
         offsetof(CreationRecord, attributes)},
        {0, 8, 16, 24, 32, 40, 48, 56, 64});
    ExpectNumbers("TraceRecord", {offsetof(TraceRecord, buffer), offsetof(TraceRecord, tracer)}, {0, 8});

    host::Allocator allocator;
    auto vector = vector_t<std::uint8_t>::WithRoom(4, abi_v1_allocator(&allocator));
    vector.push_back(1);
    ExpectNumbers("vector_t", Words(vector),
                  {Address(vector.begin()), Address(vector.end()), Address(vector.begin() + 4), Address(&allocator)});
    const Numbers variant = Words(VariantValue(VariantValue::Value32, std::uint64_t{7}));
    ExpectNumbers("VariantValue", {variant[0] & UINT32_MAX, variant[1]}, {VariantValue::Value32, 7});
    // A writer is its root and the vector of nodes that this leads to, followed by that of their data.
    rope_v1::Writer writer;
    ASSERT_EQ(writer.AppendCopy(std::array<std::uint8_t, 3>()), result::Ok);
    ExpectNumbers("Writer", {Words(writer)[sizeof(Node) / sizeof(std::size_t)]}, {Address(writer.root().begin)});
}

// No definition says what is in these.
TEST(BinaryInterfaceTest, TypesOfComponentsThatAreWrittenByHandStayAsTheyAre) {
    using namespace amsi;
    using namespace ui_services;
    using feature_services::InstallationFailure;
    ExpectNumbers("SizeLimits",
                  {offsetof(SizeLimits, first), offsetof(SizeLimits, second), offsetof(SizeLimits, third),
                   offsetof(SizeLimits, limit), offsetof(SizeLimits, fourth)},
                  {0, 1, 2, 3, 7});
    ExpectNumbers("TimeLimits",
                  {offsetof(TimeLimits, first), offsetof(TimeLimits, limit), offsetof(TimeLimits, second),
                   offsetof(TimeLimits, third), offsetof(TimeLimits, fourth)},
                  {0, 1, 5, 6, 7});
    ExpectNumbers("the first values of SizeLimits and TimeLimits", {Words(SizeLimits())[0], Words(TimeLimits())[0]},
                  {0x64010000, 0x0001000000000000});
    ExpectNumbers("ScanEntry", {offsetof(ScanEntry, text), offsetof(ScanEntry, flag)}, {0, 48});
    ExpectNumbers("InstallationFailure",
                  {offsetof(InstallationFailure, first), offsetof(InstallationFailure, second),
                   offsetof(InstallationFailure, third)},
                  {0, 48, 96});
    ExpectNumbers("OneText", {offsetof(OneText, number), offsetof(OneText, text)}, {0, 8});
    ExpectNumbers("TwoTexts", {offsetof(TwoTexts, number), offsetof(TwoTexts, texts), offsetof(TwoTexts, secondNumber)},
                  {0, 8, 104});
    ExpectNumbers("SixTexts", {offsetof(SixTexts, number), offsetof(SixTexts, texts)}, {0, 8});
    ExpectNumbers("ListWithNumbers", {offsetof(NumberList, entries), offsetof(NumberList, numbers)}, {0, 32});
}

}  // namespace
