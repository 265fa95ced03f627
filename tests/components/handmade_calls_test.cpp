/*
 * Drives hand-written proxies and stubs through a host and a connection in one process, and checks
 * result codes, trace lines, references and memory. A call runs from the proxy through Wire, which
 * can spoil the reply or hide an interface, then through the connection to a stub and one of the
 * fake targets. Other tests skip the proxy and feed a stub directly. The fakes take their
 * behaviour from public members, so a test sets these before a call and puts them back before the
 * next case.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "components/app_core/settings.h"
#include "components/app_core/update_storage.h"
#include "host/connection.h"
#include "tests/support/memory.h"
#include "tests/support/module.h"

// The calls that are written by hand: that of an update controller, and that of a factory for objects of any interface.
namespace {

using namespace app_core;
using namespace yva::remoting;
using yva::result_t;
using yva::result::CallFailed;
using yva::result::Code;
using yva::result::Ok;
using yva::result::ReplyFailed;

constexpr std::uint16_t methodId = 1001;

// What an update controller writes into the trace.
const std::string proxySays = "IUpdateController proxy: ", stubSays = "IUpdateController stub: ";
const std::string checkFailed = "CheckResultFailedException - ";
// Ends at the open parenthesis so that a case can append its own number, as in atLine + "85) ".
// Trace lines are compared whole, including that number and the trailing space.
const std::string atLine =
    ". At component/app_core/source/update_controller/private_include/update_controller/proxy_stub(";
std::string Refused(const std::string& iid) {
    return "BadQueryInterfaceException - iid:" + iid + ". At yva/rtl/objclient(149) ";
}

template <class Interface>
struct Object : host::Service<Interface> {
    // Gives itself out through an out argument.
    template <class T>
    void GiveTo(T** place) {
        *place = this;
        // The pointer carries a reference of its own that the receiver has to release. Tests
        // compare references() with 0 afterwards to find one that was lost.
        this->AddRef();
    }
};

// The object that the controller and the factory give out. Its counter shows that a call through
// the returned proxy got back to it.
struct Update final : Object<IAppCore_ea688d48> {
    result_t Method0() override { return ++calls, Ok; }
    int calls = 0;
};

struct Storage final : Object<IStorageState> {
    result_t Save(yva::vector_t<std::uint8_t>* state) override {
        *state = {1, 2, 3};
        // The bytes are there even if this is a failure, so the caller has to go by the code.
        return saved;
    }
    result_t saved = Ok;
};

// Expects exactly the bytes that Storage::Save wrote, and answers with a storage of its own. A
// test can therefore tell a restored storage from the one that was passed to the proxy.
struct Restorer final : Object<IStorageRestorer> {
    result_t Restore(const ByteRange* state, void** out) override {
        EXPECT_EQ(std::vector(state->begin, state->end), (std::vector<std::uint8_t>{1, 2, 3}));
        if (restored == Ok) storage.GiveTo(reinterpret_cast<IStorageState**>(out));
        // A failing call leaves a pointer that must not be used or released. False, a success
        // code, leaves the place untouched instead.
        if (yva::Failed(restored)) *out = test::garbage;
        return restored;
    }
    Storage storage;
    result_t restored = Ok;
};

struct Services final : Object<IUpdateServices> {
    // Has three outcomes: the restorer with a reference from QueryInterface, null with a success
    // code, or garbage with a failure code. A caller has to check both the code and the pointer.
    result_t GetService(std::uint32_t iid, std::uint32_t, void** out) override {
        if (found == Ok) return restorer.QueryInterface(iid, out);
        *out = yva::Failed(found) ? test::garbage : nullptr;
        return found;
    }
    Restorer restorer;
    result_t found = Ok;  // False: reports success but returns nothing
};

// Answers as the test wants, and gives out its update even if it fails.
struct Controller final : Object<IUpdateController> {
    // IUpdateServices lives in a separate object with its own reference count. Through it the
    // restorer is found that turns a saved state back into a storage.
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        return iid == IUpdateServices::iid ? services.QueryInterface(iid, out) : Service::QueryInterface(iid, out);
    }
    result_t Method0(const yva::string8_t& name, yva::range_t<const FileDescriptor> files, IObject* object,
                     IAppCore_ea688d48** out) override {
        ++calls;
        category = name;
        journal = files.end - files.begin;
        // An empty range has no last element to read. The test data numbers its files from 1, so
        // the last status equals the count: 2 for two files, and 0 for none.
        lastFile = journal == 0 ? 0 : files.end[-1].updateStatus;
        storage = object;
        // Happens before the answer is looked at, so with a failure code there is a reference that
        // the stub has to give back.
        if (hasUpdate) update.GiveTo(out);
        return answer;
    }
    Services services;
    Update update;
    result_t answer = Ok;
    bool hasUpdate = true;

    int calls = 0;
    yva::string8_t category;
    std::size_t journal = 0;
    std::uint32_t lastFile = 0;
    IObject* storage = nullptr;
};

// Makes an object, or fails.
struct Factory final : Object<IAppCore_6e7dd29e> {
    result_t Method0(std::uint32_t a0, std::uint32_t a1, std::uint32_t iid, std::uint32_t a3,
                     IObject** object) override {
        numbers = {a0, a1, iid, a3};
        // Unlike the controller, a failing factory gives nothing out and leaves the place as it
        // was.
        if (yva::Succeeded(answer)) update.GiveTo(object);
        return answer;
    }
    result_t Method1() override { return yva::result::False; }
    Update update;
    result_t answer = Ok;
    // Filled by Method0 alone, so after a clear() it also tells whether the call arrived.
    std::vector<std::uint32_t> numbers;
};

// Sits between a proxy and the connection.
struct Wire final : host::ConnectionBase {
    explicit Wire(IConnection& to) : connection(to) {}
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        // Throws before anything is written to out. Without throws, the same interface is refused
        // with a failure code and a garbage pointer.
        if (iid == hidden && throws) throw std::bad_alloc();
        return iid == hidden ? (*out = test::garbage, yva::result::InterfaceNotSupported)
                             : connection.QueryInterface(iid, out);
    }
    result_t SendReceive(std::uint64_t handle, std::uint16_t method, std::uint64_t size, const std::uint8_t* data,
                         yva::vector_t<std::uint8_t>* reply) override {
        const result_t code = connection.SendReceive(handle, method, size, data, reply);
        // A complete reply has 16 bytes with the handle in bytes 8 to 15. A size of 16 changes
        // nothing, while 12 cuts the handle in half.
        if (yva::Succeeded(code)) reply->resize(replySize);
        // Releases the handle before the proxy sees the reply. This reads bytes 8 to 15, so it may
        // only be switched on while complete replies are expected.
        if (takesObjectsBack) {
            std::uint64_t given = 0;
            std::memcpy(&given, &(*reply)[8], sizeof(given));
            connection.ReleaseHandle(given, 1);
        }
        return code;
    }
    result_t ReleaseHandle(std::uint64_t handle, std::uint32_t count) override {
        return connection.ReleaseHandle(handle, count);
    }

    IConnection& connection;
    std::uint32_t hidden = 1;  // an interface that it does not offer
    bool throws = false;       // when it is asked for that
    std::size_t replySize = 16;
    bool takesObjectsBack = false;  // so that the handle in the reply is no longer valid
};

class HandmadeCallsTest : public testing::Test {
protected:
    // Drops what was traced while the members were set up, because tests compare all lines that
    // they find.
    HandmadeCallsTest() { std::ignore = host_.tracer.TakeLines(); }

    // Exports the target on the server side, then makes a proxy for the resulting handle. The
    // proxy is created here by hand so that its record can name wire_ as the connection, while
    // objects are still marshalled by the client side.
    template <class Interface>
    yva::intrusive_ptr<Interface> Proxy(Interface& target) {
        std::uint64_t handle = 0;
        connection_.server.MarshalObject(Interface::iid, &target, &handle);
        CreationRecord record = host_.services(true);
        record.connection = &wire_;
        record.marshaller = &connection_.client;
        const CreationContext context{&record, CreationContext::Kind};
        yva::intrusive_ptr<Interface> proxy;
        host_.FindFactory(Interface::iid)->CreateProxy(Interface::iid, &context, handle, proxy.Receive());
        return proxy;
    }

    // The order matters: connection_ is built from host_, and wire_ from connection_. Members are
    // destroyed in reverse, so the connection goes while the host and the targets that it exported
    // still exist.
    host::Host host_{test::module};
    Controller controller_;
    Factory factory_;
    Storage storage_;
    host::Connection connection_{host_};
    Wire wire_{connection_.client};
};

TEST_F(HandmadeCallsTest, AnUpdateControllerGetsJournalAndStorage) {
    const auto proxy = Proxy<IUpdateController>(controller_);
    // Counted once the proxy exists, since that takes memory of its own. An equal count later
    // means that the calls gave back what they took.
    const long blocks = host_.allocator.blocks();
    const FileDescriptor files[] = {{u"a file with a path that needs memory", 1}, {u"b", 2}};
    for (const std::size_t count : {0, 2}) {
        for (Storage* given : {static_cast<Storage*>(nullptr), &storage_}) {
            yva::intrusive_ptr<IAppCore_ea688d48> update;
            EXPECT_EQ(proxy->Method0("category", {files, files + count}, given, update.Receive()), Ok);
            EXPECT_EQ(controller_.category, "category");
            EXPECT_EQ(controller_.journal, count);
            EXPECT_EQ(controller_.lastFile, count);
            // What crosses the connection is the saved state and not the object, so the controller
            // sees the restorer's storage instead of storage_.
            EXPECT_EQ(controller_.storage, given ? &controller_.services.restorer.storage : nullptr);
            EXPECT_EQ(update->Method0(), Ok);
        }
    }
    // Two file counts times two storages, with one call through each returned update.
    EXPECT_EQ(controller_.update.calls, 4);

    controller_.hasUpdate = false;
    // Starts as something other than null, to show that success without an update overwrites it.
    IAppCore_ea688d48* none = &controller_.update;
    EXPECT_EQ(proxy->Method0("category", {}, nullptr, &none), Ok);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(controller_.update.references(), 0u);
    EXPECT_EQ(controller_.services.restorer.storage.references(), 0u);
    EXPECT_EQ(host_.allocator.blocks(), blocks);
    EXPECT_EQ(host_.tracer.TakeLines(), std::vector<std::string>());
}

TEST_F(HandmadeCallsTest, AnUpdateControllerReportsWhatWentWrong) {
    const std::string denied = checkFailed + "0x80000045 (Access denied)" + atLine;
    struct Case {
        // Runs after the fakes have been reset, so a case only says what differs.
        std::function<void()> arrange;
        yva::IObject* storage;
        result_t code;
        // It is 1 for a short reply or a hidden IObjectHandles, because the controller has already
        // run when the proxy notices the trouble.
        int calls;  // that reach the controller
        std::vector<std::string> lines;
    };
    // A failure of the controller comes through unchanged and without a trace line, and its False
    // arrives as Ok. Trouble on the way becomes CallFailed, with a line from the side that met it.
    // If that was the stub, its line comes first, and the proxy adds one of its own about the
    // 0x80020226 that it received.
    const Case cases[] = {
        {[&] { controller_.answer = Code(0x80000045); }, &storage_, Code(0x80000045), 1, {}},
        {[&] { controller_.answer = yva::result::False; }, &storage_, Ok, 1, {}},
        {[&] {}, &controller_.update, CallFailed, 0, {proxySays + Refused("122d3d95")}},
        {[&] { storage_.saved = Code(0x80000045); }, &storage_, CallFailed, 0, {proxySays + denied + "85) "}},
        {[&] { controller_.services.restorer.restored = Code(0x80000045); },
         &storage_,
         CallFailed,
         0,
         {stubSays + denied + "150) ", proxySays + checkFailed + "0x80020226 (Unknown result code)" + atLine + "98) "}},
        {[&] { controller_.services.found = yva::result::False; },
         &storage_,
         CallFailed,
         0,
         {stubSays + "GetInterfaceException - 0x80000001 (Interface not supported): iid:868fc331. At "
                     "yva/rtl/objclient(113) ",
          proxySays + checkFailed + "0x80020226 (Unknown result code)" + atLine + "98) "}},
        {[&] { controller_.services.found = Code(0x80000045); },
         &storage_,
         CallFailed,
         0,
         {stubSays + "GetInterfaceException - 0x80000045 (Access denied): iid:868fc331. At yva/rtl/objclient(113) ",
          proxySays + checkFailed + "0x80020226 (Unknown result code)" + atLine + "98) "}},
        {[&] {
             controller_.hasUpdate = false;  // nobody could give back a handle that doesn't arrive
             wire_.replySize = 12;
         },
         nullptr,
         CallFailed,
         1,
         {proxySays + "CheckFailedException - " + atLine + "100) "}},
        {[&] { wire_.hidden = IObjectHandles::iid; },
         nullptr,
         CallFailed,
         1,
         {proxySays + checkFailed + "0x80000001 (Interface not supported)" + atLine + "113) "}},
    };
    const auto proxy = Proxy<IUpdateController>(controller_);
    const long blocks = host_.allocator.blocks();
    for (const Case& each : cases) {
        SCOPED_TRACE(&each - cases);
        // The cases share one fixture. Without this reset, a storage that fails to save in one
        // case would also stop the cases after it.
        controller_.answer = storage_.saved = controller_.services.restorer.restored = Ok;
        controller_.calls = 0;
        controller_.hasUpdate = true;
        controller_.services.found = Ok;
        wire_.hidden = 1;
        wire_.replySize = 16;
        each.arrange();
        IAppCore_ea688d48* update = nullptr;
        EXPECT_EQ(proxy->Method0("category", {}, each.storage, &update), each.code);
        EXPECT_EQ(controller_.calls, each.calls);
        EXPECT_EQ(host_.tracer.TakeLines(), each.lines);
        EXPECT_EQ(update != nullptr, each.code == Ok);
        if (update) update->Release();
        // Also holds where the controller gave out its update together with an error, or where the
        // proxy got a handle that it couldn't use.
        EXPECT_EQ(controller_.update.references(), 0u);
        EXPECT_EQ(host_.allocator.blocks(), blocks);
    }
}

TEST_F(HandmadeCallsTest, AnObjectFactoryWritesNothingIntoTheTrace) {
    const auto proxy = Proxy<IAppCore_6e7dd29e>(factory_);
    const long blocks = host_.allocator.blocks();
    // The third number is the iid of the wanted interface, so the returned object can be used as
    // an IAppCore_ea688d48.
    const auto make = [&](yva::IObject** object) { return proxy->Method0(1, 2, IAppCore_ea688d48::iid, 4, object); };

    yva::intrusive_ptr<yva::IObject> made;
    factory_.answer = yva::result::False;
    EXPECT_EQ(make(made.Receive()), Ok);
    EXPECT_EQ(factory_.numbers, (std::vector<std::uint32_t>{1, 2, IAppCore_ea688d48::iid, 4}));
    EXPECT_EQ(static_cast<IAppCore_ea688d48&>(*made).Method0(), Ok);
    EXPECT_EQ(factory_.update.calls, 1);
    made = nullptr;
    // The caller may decline the object. The factory gives one out all the same, and the reference
    // count at the end shows that it was released.
    EXPECT_EQ(make(nullptr), Ok);

    // A marker that is compared but not used as an object. Failing calls have to leave the
    // caller's pointer alone, so one comparison after the last of them covers them all.
    auto* untouched = reinterpret_cast<yva::IObject*>(&factory_);
    wire_.hidden = IObjectHandles::iid;
    EXPECT_EQ(make(&untouched), ReplyFailed);
    // Makes the interface available again, so that the next failure comes from the stale handle
    // alone.
    wire_.hidden = 1;
    wire_.takesObjectsBack = true;
    EXPECT_EQ(make(&untouched), ReplyFailed);
    wire_.takesObjectsBack = false;
    factory_.answer = Code(0x80000045);
    EXPECT_EQ(make(&untouched), Code(0x80000045));
    // The factory still fails, so no handle can get lost in the cut. One byte less than 16 makes
    // the reply unusable, and the code 0x80000045 in it is no longer passed on.
    wire_.replySize = 15;
    EXPECT_EQ(make(&untouched), ReplyFailed);
    EXPECT_EQ(untouched, reinterpret_cast<yva::IObject*>(&factory_));

    // False is kept here, whereas Method0 turned it into Ok.
    EXPECT_EQ(proxy->Method1(), yva::result::False);
    EXPECT_EQ(factory_.update.references(), 0u);
    EXPECT_EQ(host_.allocator.blocks(), blocks);
    EXPECT_EQ(host_.tracer.TakeLines(), std::vector<std::string>());
}

TEST_F(HandmadeCallsTest, AStubCallsItsTargetOnlyWhenItCanAnswer) {
    // Makes a stub with no proxy in front of it, so that a request can have a wrong size, method
    // or context.
    const auto stubOf = [&](std::uint32_t iid, yva::IObject* target) {
        const CreationRecord record = host_.services(true);
        const CreationContext context{&record, CreationContext::Kind};
        yva::intrusive_ptr<IObjectStub2> stub;
        host_.FindFactory(iid)->CreateStub(iid, &context, target, stub.Receive());
        return stub;
    };
    const auto factoryStub = stubOf(IAppCore_6e7dd29e::iid, &factory_);
    const auto controllerStub = stubOf(IUpdateController::iid, &controller_);
    // The stub needs this to make a handle for the object that it returns. Cases with null or with
    // offersNothing take it away, and then the target must not be called.
    IConnection* good = &connection_.server;
    Update offersNothing;
    struct Case {
        IObjectStub2* stub;
        std::uint32_t methodId;
        std::size_t size;  // of a request that is all zeros
        yva::IObject* context;
        std::uint32_t code;
        int calls;
        std::vector<std::string> lines = {};
    };
    // The highest bit of the method number makes no difference: 0x8000 | 1001 is 0x83e9 and still
    // runs method 1001. The factory's request has to be exactly 16 bytes, four 32-bit numbers, so
    // 15 and 17 are refused. The controller accepts 12 and 16 zeros but not 11.
    const Case cases[] = {
        {factoryStub.get(), 1001, 16, good, 0, 1},
        {factoryStub.get(), 0x8000 | 1001, 16, good, 0, 1},
        {factoryStub.get(), 0, 16, good, 0x80000057, 0},
        {factoryStub.get(), 1002, 16, good, 0x80000057, 0},
        {factoryStub.get(), 1001, 15, good, 0x80020226, 0},
        {factoryStub.get(), 1001, 17, good, 0x80020226, 0},
        {factoryStub.get(), 1001, 16, nullptr, 0x80000046, 0},
        {factoryStub.get(), 1001, 16, &offersNothing, 0x80000001, 0},
        {controllerStub.get(), 1001, 12, good, 0, 1},
        {controllerStub.get(), 0x8000 | 1001, 16, good, 0, 1},
        {controllerStub.get(), 0, 12, good, 0x80000057, 0},
        {controllerStub.get(), 1001, 12, nullptr, 0x80000046, 0},
        {controllerStub.get(),
         1001,
         11,
         good,
         0x80020226,
         0,
         {stubSays + checkFailed + "0x80000046 (Invalid argument)" + atLine + "144) "}},
        {controllerStub.get(), 1001, 12, &offersNothing, 0x80020226, 0, {stubSays + Refused("0a02577c")}},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(&each - cases);
        factory_.numbers.clear();
        controller_.calls = 0;
        const std::vector<std::uint8_t> request(each.size);
        yva::vector_t<std::uint8_t> reply;
        EXPECT_EQ(each.stub->Invoke(static_cast<std::uint16_t>(each.methodId), request.data(),
                                    static_cast<std::uint32_t>(request.size()), &reply, each.context),
                  Code(each.code));
        EXPECT_EQ(reply.size(), each.code == 0 ? 16u : 0u);
        // A case invokes one of the two stubs, so the sum is the number of calls to its target.
        // For the factory, recorded numbers count as one call.
        EXPECT_EQ(controller_.calls + static_cast<int>(!factory_.numbers.empty()), each.calls);
        EXPECT_EQ(host_.tracer.TakeLines(), each.lines);
    }
    // No proxy took over the handles in the successful replies, so the connection still holds
    // those objects. Disconnecting gives them up, and only then can the counts be zero.
    connection_.server.Disconnect();
    EXPECT_EQ(factory_.update.references() + controller_.update.references(), 0u);
}

// Some hosts send the reply of a call that has failed.
TEST_F(HandmadeCallsTest, AReplySaysThatItFailedUntilItHasSucceeded) {
    // Offers handles but fails to make one, either with a code or with an exception. The reply has
    // to look the same in both cases.
    struct Context final : host::ConnectionBase {
        result_t CreateHandle(std::uint32_t, yva::IObject*, std::uint64_t*) override {
            return throws ? throw std::runtime_error("no handle") : Code(0x80000045);
        }
        bool throws = false;
    } context;
    const auto check = [&](std::uint32_t iid, yva::IObject& target, std::uint32_t wanted) {
        const CreationRecord record = host_.services(true);
        const CreationContext creation{&record, CreationContext::Kind};
        yva::intrusive_ptr<IObjectStub3> stub;
        yva::intrusive_ptr<yva::IObject> made;
        host_.FindFactory(iid)->CreateStub(iid, &creation, &target, made.Receive());
        made->QueryInterface(IObjectStub3::iid, stub.Receive());
        // The third number is the iid that the factory reads. For the controller wanted is 0,
        // which makes its request all zeros.
        const std::uint32_t numbers[4] = {0, 0, wanted, 0};
        const auto request = yva::rope_v1::Node::Leaf(numbers, sizeof(numbers));
        for (const bool throws : {false, true}) {
            context.throws = throws;
            yva::rope_v1::Writer reply;
            EXPECT_TRUE(yva::Failed(stub->Dispatch(methodId, &request, &reply, static_cast<IConnection*>(&context))));
            yva::vector_t<std::uint8_t> bytes;
            ReadStreamToVector(reply.root(), bytes);
            // The first four bytes are 0x80020224, lowest byte first. The handle in bytes 8 to 15
            // stays zero, so a host that sends this reply passes on no object.
            EXPECT_EQ(bytes, (yva::vector_t<std::uint8_t>{0x24, 2, 2, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
        }
    };
    check(IAppCore_6e7dd29e::iid, factory_, IAppCore_ea688d48::iid);
    // The factory had already run when its handle failed. The next check asks for an interface
    // that is refused before the factory is reached.
    EXPECT_EQ(factory_.numbers.size(), 4u);
    factory_.numbers.clear();
    check(IAppCore_6e7dd29e::iid, factory_, yva::IAllocator::iid);  // belongs to the factory's side
    EXPECT_TRUE(factory_.numbers.empty());
    check(IUpdateController::iid, controller_, 0);
    std::ignore = host_.tracer.TakeLines();
}

// If a reply can't carry a handle, the object lives until the connection ends.
TEST_F(HandmadeCallsTest, NoHandleIsMadeWithoutMemoryForTheReply) {
    host_.tracer.SetLevel(0);
    std::uint64_t handles[2];
    connection_.server.MarshalObject(IAppCore_6e7dd29e::iid, &factory_, &handles[0]);
    connection_.server.MarshalObject(IUpdateController::iid, &controller_, &handles[1]);
    const std::uint32_t zeros[4] = {};
    const auto request = yva::rope_v1::Node::Leaf(zeros, sizeof(zeros));
    for (const std::uint64_t handle : handles) {
        // Taken anew for each handle, because a successful call leaves one more export behind.
        const std::size_t exports = connection_.server.exports();
        result_t code = CallFailed;
        long allowed = 0;
        // Repeats the call with a limit that grows by one until it succeeds. The bound of 100 ends
        // the loop if it never does.
        for (; yva::Failed(code) && allowed < 100; ++allowed) {
            // Looks at the attempt before this one: a call that failed for lack of memory must not
            // have left an export.
            EXPECT_EQ(connection_.server.exports(), exports) << allowed;
            const test::MemoryLimit limit(allowed);
            yva::rope_v1::Writer reply;
            code = static_cast<IRopeChannel&>(connection_.client).SendReceive(handle, methodId, &request, &reply);
        }
        EXPECT_EQ(connection_.server.exports(), exports + 1);
        // The counter also grows after the attempt that succeeds, so more than 3 means that at
        // least three attempts failed and the limit had an effect.
        EXPECT_GT(allowed, 3);
    }
}

TEST_F(HandmadeCallsTest, AnObjectIsGivenUpWhenTheServiceForItsProxyThrows) {
    const auto proxy = Proxy<IAppCore_6e7dd29e>(factory_);
    // Counted after Proxy, which exports the factory itself.
    const std::size_t exports = connection_.server.exports();
    wire_.hidden = IObjectHandles::iid;
    for (const bool throws : {false, true}) {
        wire_.throws = throws;
        yva::IObject* object = nullptr;
        EXPECT_TRUE(yva::Failed(proxy->Method0(1, 2, IAppCore_ea688d48::iid, 4, &object)));
        // The factory made an object and the server exported it. An unchanged count shows that the
        // proxy returned the handle though it couldn't build a proxy for it.
        EXPECT_EQ(connection_.server.exports(), exports) << throws;
    }
}

// It answers that all went well, and gives nothing.
TEST_F(HandmadeCallsTest, AnUpdateControllerIsNotCalledWithoutTheStorageThatItWasSent) {
    // False counts as success and makes the restorer leave its out argument untouched, so the code
    // alone doesn't tell that the storage is missing.
    controller_.services.restorer.restored = yva::result::False;
    IAppCore_ea688d48* update = nullptr;
    EXPECT_EQ(Proxy<IUpdateController>(controller_)->Method0("category", {}, &storage_, &update), CallFailed);
    EXPECT_EQ(controller_.calls, 0);
    if (update) update->Release();
}

}  // namespace
