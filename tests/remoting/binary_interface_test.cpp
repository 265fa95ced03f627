/*
 * Turns functions, interfaces, records and ids into text or numbers as the compiler sees them, and
 * compares these with values written out here. Shape describes one type and ShapeOf a whole
 * signature; ExpectMethods adds the places in the virtual table, and ExpectMembers the offsets in
 * a record. ExpectNumbers compares lists, among them the raw memory of objects that Words copies.
 * The expected values are literals on purpose: if they came from the headers, a change there would
 * change both sides and go unnoticed.
 */
#include <cxxabi.h>
#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <memory>
#include <typeinfo>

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
// change. Only a class may get another name. Everything else stays as it is; new functions, ids and codes can be added.
namespace {

using namespace yva;
using namespace yva::remoting;
using Numbers = std::vector<std::size_t>;

// Follows the name of what was compared, hence the space at its start: "TraceRecord isn't what
// hosts that exist were built with."
constexpr char advice[] = " isn't what hosts that exist were built with. They would crash: restore it.";

// What a value looks like from outside: the size of a number, the name of a class, and a star before what a pointer
// leads to.
template <class T>
std::string Shape() {
    // A reference is passed as an address, just like a pointer, so both get the same star and
    // changing one into the other isn't noticed. Const right behind the pointer is lost as well:
    // `const std::uint8_t*` and `std::uint8_t&` both give "*1".
    if constexpr (std::is_pointer_v<T> || std::is_reference_v<T>) {
        return "*" + Shape<std::remove_pointer_t<std::remove_reference_t<T>>>();
    } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
        // Only the size counts, so a signed number, an unsigned one and an enumeration of 4 bytes
        // are all "4".
        return std::to_string(sizeof(T));
    } else {
        // The demangler returns memory from malloc, which has to go back through std::free and not
        // through delete. The returned string is a copy, made before the pointer frees the name.
        const std::unique_ptr<char, decltype(&std::free)> name(
            abi::__cxa_demangle(typeid(T).name(), nullptr, nullptr, nullptr), &std::free);
        return name.get();
    }
}
// The pointer is there only so that the compiler can find the types in it. It is never called,
// which is why the overloads for methods can pass null.
template <class Result, class... P>
std::string ShapeOf(Result (*)(P...)) {
    // A comma is put before each parameter but the first, which is the one that finds "(" at the
    // end of the text. A 4-byte result with an id and a `void**` gives "4(4, **void)".
    std::string text = Shape<Result>() + "(";
    ((text += (text.back() == '(' ? "" : ", ") + Shape<P>()), ...);
    return text + ")";
}
// Drops the class, so the hidden `this` doesn't appear in the text.
template <class Interface, class Result, class... P>
std::string ShapeOf(Result (Interface::*)(P...)) {
    return ShapeOf(static_cast<Result (*)(P...)>(nullptr));
}
// A const method needs an overload of its own because its pointer has another type. The text is
// the same, as const doesn't change how the method is called.
template <class Interface, class Result, class... P>
std::string ShapeOf(Result (Interface::*)(P...) const) {
    return ShapeOf(static_cast<Result (*)(P...)>(nullptr));
}

void Expect(const char* what, const std::string& text, const std::string& expected) {
    EXPECT_EQ(text, expected) << what << advice;
}
// Each method is given by its place in the virtual table, its result and its parameters.
template <class Interface, class First, class... Others>
void ExpectMethods(const char* interface, const std::string& expected, First Interface::*first, Others... others) {
    // In the C++ ABI of this platform, a pointer to a virtual method is its offset in the virtual table plus 1.
    const auto place = [](auto method) {
        // Such a pointer has two words, the first of which tells the place. Dividing by 8 also
        // removes the added 1: QueryInterface lies at offset 16, so the word is 17 and the place
        // 2.
        return std::to_string(std::bit_cast<std::array<std::size_t, 2>>(method)[0] / sizeof(void*)) + ": ";
    };
    // A new virtual method in a derived class takes the first place after those of the interface.
    // This shows where the table ends, so a method added to the interface is noticed even if
    // nobody lists it here. It must not match a method of the interface, or it would override that
    // one and get its place.
    struct Next : Interface {
        virtual void Method() {}
    };
    // The text follows the order of the arguments, while the numbers come from the table itself.
    // So a method that has moved shows another number.
    std::string text = place(first) + ShapeOf(first);
    ((text += "  " + place(others) + ShapeOf(others)), ...);
    Expect(interface, text + "  " + place(&Next::Method) + "end", expected);
}
// Each member is given by its offset and its type.
template <class Record, class... Members>
void ExpectMembers(const char* record, const std::string& expected, Members Record::*... members) {
    // A pointer to a data member is simply its offset in this ABI, one word wide. The size at the
    // end shows members that were added behind the listed ones, unless they fit into the padding
    // there.
    std::string text;
    ((text += std::to_string(std::bit_cast<std::size_t>(members)) + ": " + Shape<Members>() + "  "), ...);
    Expect(record, text + std::to_string(sizeof(Record)) + ": end", expected);
}
// The lists are compared as a whole, place by place and with their lengths. A new value has to go
// to the same place in both.
void ExpectNumbers(const char* what, const Numbers& numbers, const Numbers& expected) {
    EXPECT_EQ(numbers, expected) << what << advice;
}

TEST(BinaryInterfaceTest, FunctionsKeepTheirPlacesAndParameters) {
    Expect("yvaGetObjectFactory", ShapeOf(&yvaGetObjectFactory), "4(*yva::IServiceLocator, 4, **void)");
    Expect("yvaCanUnloadModule", ShapeOf(&yvaCanUnloadModule), "4()");
    // These three methods fill the places 0 to 2, which is why the interfaces built on IObject
    // begin at 3 below.
    ExpectMethods("IObject", "0: 4()  1: 4()  2: 4(4, **void)  3: end", &IObject::AddRef, &IObject::Release,
                  &IObject::QueryInterface);
    ExpectMethods("IServiceLocator", "3: 4(4, 4, **void)  4: end", &IServiceLocator::GetService);
    // Methods without a use are listed as well, because they hold a place. Without Unused, Free
    // would move from 5 to 4, and a host would call the wrong entry.
    ExpectMethods("IAllocator", "3: *void(8)  4: *void()  5: void(*void)  6: end", &IAllocator::Allocate,
                  &IAllocator::Unused, &IAllocator::Free);
    ExpectMethods("ITracer", "3: 4(4, *yva::TraceRecord, 8)  4: 4(*1, 8)  5: end", &ITracer::Open, &ITracer::Commit);
    ExpectMethods("IObjectFactory", "3: 4(*yva::IServiceLocator, 4, **void)  4: end", &IObjectFactory::CreateInstance);

    using Operations = SerObjDescriptorHelper;
    // This one begins at 0, so it has no AddRef, Release or QueryInterface, and nobody can count
    // references to it.
    ExpectMethods("SerObjDescriptorHelper",
                  "0: void(*void, *void)  1: *void(*void, *yva::IAllocator)  2: void(*void)  3: void(*void, *void)  4: "
                  "1(*void, *void)  5: end",
                  &Operations::Construct, &Operations::Create, &Operations::Destroy, &Operations::Assign,
                  &Operations::Move);
    using Elements = SerVectorHelper;
    ExpectMethods(
        "SerVectorHelper",
        "0: 4(*void, 4)  1: 4(*void, *4)  2: 4(*void, 4, **void)  3: 4(**yva::TypeDescriptor)  4: 4(*4)  5: end",
        &Elements::Resize, &Elements::GetSize, &Elements::GetElement, &Elements::GetElementDescriptor,
        &Elements::GetElementSize);
    using Registry = IStructMetaInfoRegistry;
    ExpectMethods("IStructMetaInfoRegistry",
                  "3: 4(*yva::types::vector_t<unsigned int>)  4: 4(4, **yva::TypeDescriptor)  5: 4()  6: 4()  7: end",
                  &Registry::EnumerateSerIds, &Registry::GetDescriptor, &Registry::Reserved1, &Registry::Reserved2);
    ExpectMethods("IMetaInfoProvider", "3: 4(4, **yva::TypeDescriptor)  4: 4()  5: 4()  6: end",
                  &IMetaInfoProvider::GetDescriptor, &IMetaInfoProvider::Reserved1, &IMetaInfoProvider::Reserved2);

    ExpectMethods("IChunkVisitor", "0: void(*1, *1, 4)  1: end", &rope_v1::IChunkVisitor::Visit);
    using Marshaller = IObjectMarshaller;
    // The last parameter is a pointer to a function. Shape takes off the star and leaves the rest
    // to the demangler, so the function type appears in full: "*void (yva::IObject*)".
    ExpectMethods(
        "IObjectMarshaller",
        "3: 4(4, *void, *8)  4: 4(4, *void, *8)  5: 4()  6: 4()  7: 4(8, 4, **void)  8: 4(8, 4, **void)  9: 4()  "
        "10: 4(8, *void (yva::IObject*))  11: end",
        &Marshaller::CreateStubHandle, &Marshaller::MarshalObject, &Marshaller::Unused1, &Marshaller::Unused2,
        &Marshaller::CreateProxy, &Marshaller::UnmarshalObject, &Marshaller::Unused3, &Marshaller::OfferFinalRelease);
    ExpectMethods(
        "ISerializer",
        "3: 4(*yva::remoting::ISerializer::Target, 4, **1, *4, 4)  4: 4(*void, *yva::TypeDescriptor, *yva::IAllocator, "
        "**1, *4)  5: 4(*yva::range_t<unsigned char const>, *yva::remoting::ISerializer::Target, *4, 4)  6: end",
        &ISerializer::SerializeInto, &ISerializer::Serialize, &ISerializer::Deserialize);
    ExpectMethods("IConnection",
                  "3: 4()  4: 4()  5: 4(8, 2, 8, *1, *yva::types::vector_t<unsigned char>)  6: 4(8, 4)  7: end",
                  &IConnection::Unused1, &IConnection::Unused2, &IConnection::SendReceive, &IConnection::ReleaseHandle);
    ExpectMethods("IObjectHandles",
                  "3: 4(4, *yva::IObject, *8)  4: 4()  5: 4()  6: 4(8, *yva::remoting::IConnection, 4, **void)  7: end",
                  &IObjectHandles::CreateHandle, &IObjectHandles::Unused1, &IObjectHandles::Unused2,
                  &IObjectHandles::CreateProxy);
    ExpectMethods("IRopeChannel", "3: 4(8, 4, *yva::rope_v1::Node, *yva::rope_v1::Writer)  4: end",
                  &IRopeChannel::SendReceive);
    // Both methods have the same shape, so only their places tell them apart. If they changed
    // places, the text would begin with "4: 4()  3: 4()".
    ExpectMethods("IImpersonation", "3: 4()  4: 4()  5: end", &IImpersonation::Begin, &IImpersonation::End);
    ExpectMethods("IObjectStub2", "3: 4(2, *1, 4, *yva::types::vector_t<unsigned char>, *yva::IObject)  4: 4()  5: end",
                  &IObjectStub2::Invoke, &IObjectStub2::ReleaseHeldObjects);
    ExpectMethods("IObjectStub3", "3: 4(2, *yva::rope_v1::Node, *yva::rope_v1::Writer, *yva::IObject)  4: 4()  5: end",
                  &IObjectStub3::Dispatch, &IObjectStub3::ReleaseHeldObjects);
    ExpectMethods("IProxyStubFactory",
                  "3: 4(4, *yva::remoting::CreationContext, 8, **void)  4: 4(4, *yva::remoting::CreationContext, "
                  "*yva::IObject, **void)  5: end",
                  &IProxyStubFactory::CreateProxy, &IProxyStubFactory::CreateStub);
    ExpectMethods("IProxyStubFactoryExplorer", "3: 4(*yva::types::vector_t<yva::remoting::FactoryEntry>)  4: end",
                  &IProxyStubFactoryExplorer::GetEntries);
    // The places and names are those of IProxyStubFactory, but here CreateProxy takes a connection
    // where that takes a CreationContext, and CreateStub takes none. The tables can't stand in for
    // each other.
    ExpectMethods("IPSFactory",
                  "3: 4(4, *yva::remoting::IConnection, 8, **void)  4: 4(4, *yva::IObject, **void)  5: end",
                  &IPSFactory::CreateProxy, &IPSFactory::CreateStub);
    using Interfaces = IPSFactoryRegistry;
    ExpectMethods(
        "IPSFactoryRegistry",
        "3: 4()  4: 4()  5: 4(4, **yva::remoting::IPSFactory)  6: 4(*yva::types::vector_t<unsigned int>)  7: end",
        &Interfaces::Unsupported1, &Interfaces::Unsupported2, &Interfaces::GetFactoryForInterface,
        &Interfaces::EnumerateInterfaces);
    ExpectMethods("IStorageState", "3: 4(*yva::types::vector_t<unsigned char>)  4: end",
                  &app_core::IStorageState::Save);
    ExpectMethods("IStorageRestorer", "3: 4(*yva::range_t<unsigned char const>, **void)  4: end",
                  &app_core::IStorageRestorer::Restore);
    // Read gives its count through the last pointer, of 4 bytes, while the position and the size
    // are 8 bytes wide.
    ExpectMethods("IIO", "3: 4(*1, 4, *4)  4: 4()  5: 4()  6: 4(*8)  7: 4(*8)  8: 4()  9: 4()  10: end", &IIO::Read,
                  &IIO::Unsupported1, &IIO::Unsupported2, &IIO::GetPosition, &IIO::GetSize, &IIO::Unsupported3,
                  &IIO::NoOperation);
}

TEST(BinaryInterfaceTest, IdsAndCodesKeepTheirValues) {
    // IObject has the id 0. The two lists name the interfaces in the same order, so a failure is
    // found by counting.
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

    // The answers become 1 in both lists, so that this comparison can serve for them too.
    ExpectNumbers("an interface that stays on one side", {IsLocalInterface(0x1ebc8213), IsLocalInterface(0x3d9008f7)},
                  {true, true});

    using Node = rope_v1::Node;
    ExpectNumbers("a flag, a level or a stream",
                  {ISerializer::ReadArguments, ISerializer::MeasureOnly, CreationRecord::NullsSupported,
                   ITracer::Errors, ITracer::Calls, ITracer::GrowRequest, Node::RequestData, Node::SkipMark},
                  {0x10000, 0x100, 1, 300, 800, 1000, 1, 0x80000000});
    // The flag lies outside the mask, so it can be added to a method id without changing the
    // index: 0x8000 with 1000 gives 0x83e8, and the mask takes 0x3e8, or 1000, out of it again.
    // The three priorities are separate bits and can be combined.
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
        // Result codes are signed, so one that begins with 8 is negative. Widened directly,
        // 0x80000001 would become 0xffffffff80000001 and match nothing in the list below.
        codes.push_back(static_cast<std::uint32_t>(code));
    }
    // In the order of the loop above, from Ok to ReplyFailed.
    ExpectNumbers("a result code", codes,
                  {0,          1,          0x80000001, 0x80000040, 0x80000041, 0x80000042, 0x80000043,
                   0x80000044, 0x80000046, 0x8000004b, 0x8000004c, 0x80000057, 0x8000005b, 0x8000005c,
                   0x80000071, 0x80000072, 0x800000c2, 0x80010100, 0x80010101, 0x80020224, 0x80020226});
}

// What an object holds, in units of 8 bytes. For members that only the object itself can reach.
Numbers Words(const auto& object) {
    // The size must be a multiple of 8, because the division rounds down while the copy below
    // takes all the bytes.
    Numbers words(sizeof(object) / sizeof(std::size_t));
    // Copying the bytes is the permitted way to look at an object as numbers; reading it through a
    // pointer to another type is not.
    std::memcpy(words.data(), &object, sizeof(object));
    return words;
}
std::size_t Address(const void* place) {
    return reinterpret_cast<std::size_t>(place);
}

TEST(BinaryInterfaceTest, MembersKeepTheirPlaces) {
    // Not everything in this record is listed: the size at 24 ends at 28, and the next member
    // given here is at 48. What lies between shows only through that offset and the total of 64.
    ExpectMembers("FieldEntry", "0: 4  8: *1  16: 4  20: 4  24: 4  48: *void  64: end", &FieldEntry::kind,
                  &FieldEntry::name, &FieldEntry::flags, &FieldEntry::offset, &FieldEntry::size,
                  &FieldEntry::reference);
    ExpectMembers("TypeReference",
                  "0: 8  8: 8  16: 8  24: *void  32: **yva::TypeDescriptor  40: *yva::SerObjDescriptorHelper  48: end",
                  &TypeReference::kind, &TypeReference::flags, &TypeReference::size, &TypeReference::inner,
                  &TypeReference::slot, &TypeReference::operations);
    ExpectMembers("TypeDescriptor",
                  "0: 8  8: *1  16: 8  24: *yva::FieldEntry  32: *yva::SerObjDescriptorHelper  40: end",
                  &TypeDescriptor::id, &TypeDescriptor::name, &TypeDescriptor::size, &TypeDescriptor::fields,
                  &TypeDescriptor::operations);
    using Node = rope_v1::Node;
    // The stream word ends at 36, and padding fills the node up to 40. Nodes lie one after another
    // in a vector, so this size matters as much as the offsets.
    ExpectMembers("Node",
                  "0: *void  8: *void  16: *void (yva::rope_v1::IChunkVisitor*, yva::rope_v1::Node const*, unsigned "
                  "int const*)  24: 8  32: 4  40: end",
                  &Node::begin, &Node::end, &Node::visit, &Node::context, &Node::streamWord);
    ExpectMembers("ISerializer::Target", "0: *void  8: *yva::TypeDescriptor  16: *yva::IObject  24: end",
                  &ISerializer::Target::object, &ISerializer::Target::type, &ISerializer::Target::owner);
    // The smart pointer is as wide as a plain one, which puts the index at 8. A second member in
    // it would move both numbers.
    ExpectMembers("FactoryEntry", "0: yva::intrusive_ptr<yva::remoting::IProxyStubFactory>  8: 4  12: 4  16: end",
                  &FactoryEntry::factory, &FactoryEntry::index, &FactoryEntry::iid);
    ExpectMembers("CreationContext", "0: *yva::remoting::CreationRecord  8: 4  16: end", &CreationContext::record,
                  &CreationContext::kind);
    // Eight pointers and then the attributes, 4 bytes at 64. The remaining 4 bytes are padding, so
    // a small member added there would change neither an offset nor the size.
    ExpectMembers("CreationRecord",
                  "0: *yva::IServiceLocator  8: *yva::IAllocator  16: *yva::ITracer  24: *yva::remoting::ISerializer  "
                  "32: *yva::IObject  40: *yva::remoting::IConnection  48: *yva::remoting::IObjectMarshaller  "
                  "56: *yva::IMetaInfoProvider  64: 4  72: end",
                  &CreationRecord::locator, &CreationRecord::allocator, &CreationRecord::tracer,
                  &CreationRecord::serializer, &CreationRecord::thirdService, &CreationRecord::connection,
                  &CreationRecord::marshaller, &CreationRecord::provider, &CreationRecord::attributes);
    ExpectMembers("TraceRecord", "0: *1  8: *yva::ITracer  16: end", &TraceRecord::buffer, &TraceRecord::tracer);

    host::Allocator allocator;
    // Room for four with one element in it makes the three pointers differ: the start, 1 byte
    // further and 4 bytes further. In a full or an empty vector two of them would be equal, and a
    // swap could go unnoticed.
    auto vector = vector_t<std::uint8_t>::WithRoom(4, abi_v1_allocator(&allocator));
    vector.push_back(1);
    ExpectNumbers("vector_t", Words(vector),
                  {Address(vector.begin()), Address(vector.end()), Address(vector.begin() + 4), Address(&allocator)});
    // The code takes only the lower half of the first word. The mask leaves out the upper half,
    // which isn't part of what is promised here.
    const Numbers variant = Words(VariantValue(VariantValue::Value32, std::uint64_t{7}));
    ExpectNumbers("VariantValue", {variant[0] & UINT32_MAX, variant[1]}, {VariantValue::Value32, 7});
    // A writer is its root and the vector of nodes that this leads to, followed by that of their data.
    rope_v1::Writer writer;
    // Something has to be written first, so that the root leads to a node. The rest of the test
    // makes no sense without it, so a failure ends it here.
    ASSERT_EQ(writer.AppendCopy(std::array<std::uint8_t, 3>()), result::Ok);
    // The root takes 40 bytes, or 5 words, so word 5 is the first one of the vector behind it: the
    // address of its first node. The root must begin at the same address.
    ExpectNumbers("Writer", {Words(writer)[sizeof(Node) / sizeof(std::size_t)]}, {Address(writer.root().begin)});
}

// No definition says what is in these.
TEST(BinaryInterfaceTest, TypesOfComponentsThatAreWrittenByHandStayAsTheyAre) {
    using namespace amsi;
    using namespace ui_services;
    using feature_services::InstallationFailure;
    // Packed without gaps: the limit takes the bytes 3 to 6, right after three single bytes. With
    // the usual alignment it would move to 4 and the record would grow.
    ExpectMembers("SizeLimits", "0: 1  1: 1  2: 1  3: 4  7: 1  8: end", &SizeLimits::first, &SizeLimits::second,
                  &SizeLimits::third, &SizeLimits::limit, &SizeLimits::fourth);
    // Here the limit already comes after the first byte, at 1 to 4. Both records have 8 bytes in
    // all, so the size alone wouldn't tell them apart.
    ExpectMembers("TimeLimits", "0: 1  1: 4  5: 1  6: 1  7: 1  8: end", &TimeLimits::first, &TimeLimits::limit,
                  &TimeLimits::second, &TimeLimits::third, &TimeLimits::fourth);
    // Each record fills one word, with its lowest byte first. 0x64010000 has 1 in byte 2 and 0x64
    // in byte 3, so `third` is 1 and the limit is 100. In the other word only byte 6 is 1, which
    // is `third` again, and that limit is 0.
    ExpectNumbers("the first values of SizeLimits and TimeLimits", {Words(SizeLimits())[0], Words(TimeLimits())[0]},
                  {0x64010000, 0x0001000000000000});
    // A text takes 48 bytes. The flag needs only one more, but the alignment of the text rounds
    // the size up to 56.
    ExpectMembers("ScanEntry", "0: yva::types::basic_string_t<char16_t>  48: 1  56: end", &ScanEntry::text,
                  &ScanEntry::flag);
    ExpectMembers("InstallationFailure",
                  "0: yva::types::basic_string_t<char16_t>  48: yva::types::basic_string_t<char16_t>  96: 8  104: end",
                  &InstallationFailure::first, &InstallationFailure::second, &InstallationFailure::third);
    ExpectMembers("OneText", "0: 4  8: yva::types::basic_string_t<char>  56: end", &OneText::number, &OneText::text);
    // An array appears as its element type and its length. Two texts of 48 bytes from 8 on end at
    // 104, where the second number follows.
    ExpectMembers("TwoTexts", "0: 4  8: yva::types::basic_string_t<char> [2]  104: 4  112: end", &TwoTexts::number,
                  &TwoTexts::texts, &TwoTexts::secondNumber);
    // The same sum with six texts: 8 and 6 times 48 give 296, with nothing behind them.
    ExpectMembers("SixTexts", "0: 4  8: yva::types::basic_string_t<char> [6]  296: end", &SixTexts::number,
                  &SixTexts::texts);
    // Each vector has the four words that the test above finds in vector_t, so the second one
    // begins at 32.
    ExpectMembers("ListWithNumbers",
                  "0: yva::types::vector_t<unsigned long>  32: yva::types::vector_t<unsigned long>  64: end",
                  &NumberList::entries, &NumberList::numbers);
}

}  // namespace
