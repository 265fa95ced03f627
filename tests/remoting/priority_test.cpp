/*
 * Checks how a thread's lowered scheduling and I/O priorities are captured as codes, sent behind a
 * request and applied to the thread that serves the call. The first tests take capture, query and
 * scoped lowering one by one. The last sends a request through a proxy into a recorder and then
 * plays the recorded bytes into a stub. Priorities belong to a thread, so the test bodies run on
 * threads that end with them.
 */
#include "yva/util/rtl_impl/remote/priority.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>

#include "platform/platform.h"
#include "tests/support/calls.h"

namespace {

using platform::GetPriority;
using platform::Priority;
using namespace yva::remoting;
using yva::result_t;
using yva::result::Ok;

// Runs on a thread of its own, so that a failed test leaves no thread lowered.
void OnNewThread(void (*work)()) {
    std::thread(work).join();
}

TEST(PriorityTest, OnlyLoweredPrioritiesAreCaptured) {
    OnNewThread([] {
        CallPriority priority;
        EXPECT_EQ(priority.Capture(CallPriority::AllParts), 0);
        // With nothing lowered, the first code stays 0 instead of becoming 0x40, the code for
        // normal.
        EXPECT_EQ(priority.codes[0], 0);
        platform::SetPriority(Priority::Io, 0);
        EXPECT_EQ(priority.Capture(CallPriority::Thread), 0);
        EXPECT_EQ(priority.Capture(CallPriority::AllParts), CallPriority::Io);
        // A code is 0x40 plus the signed distance from the normal value. I/O went from 2 to 0,
        // which gives 0x40 - 2 = 0x3e in the second place.
        EXPECT_EQ(std::vector(std::begin(priority.codes), std::end(priority.codes)),
                  (std::vector<std::uint8_t>{0x40, 0x3e, 0x40, 0}));
    });
}

TEST(PriorityTest, InformationAboutAThreadComesFromTheSystem) {
    OnNewThread([] {
        std::uint32_t value = 7;
        for (const std::uint32_t unknown : {0u, 24u, 1000u}) {
            EXPECT_EQ(QueryThreadInformation(0, unknown, value), yva::result::NotSupported) << unknown;
        }
        EXPECT_EQ(QueryThreadInformation(INT32_MAX, ThreadIoPriority, value), yva::result::InvalidHandle);
        // Failed queries leave value alone: it still has its 7 after four of them.
        EXPECT_EQ(value, 7u);
        EXPECT_EQ(QueryThreadInformation(0, ThreadIoPriority, value), Ok);
        EXPECT_EQ(value, 2u);
        platform::SetPriority(Priority::Io, 0);
        // Taken here, on the lowered thread, because gettid in the inner lambda would name the
        // thread that asks.
        const std::int32_t lowered = gettid();
        std::thread([&] { EXPECT_EQ(QueryThreadInformation(lowered, ThreadIoPriority, value), Ok); }).join();
        EXPECT_EQ(value, 0u);
    });
}

TEST(PriorityTest, TheServingThreadIsLoweredOnlyDuringTheCall) {
    OnNewThread([] {
        // The first code means scheduling 0x3f - 0x40 = -1, the second I/O 2 + (0x3e - 0x40) = 0.
        // The third is lowered too, but the flags of the scope below name just two parts.
        const CallPriority lowered{{0x3f, 0x3e, 0x3f, 0}}, normal{{0x40, 0x40, 0x40, 0}};
        {
            const ScopedCallPriority scope(lowered, CallPriority::Thread | CallPriority::Io);
            EXPECT_EQ(GetPriority(Priority::Scheduling), -1);
            EXPECT_EQ(GetPriority(Priority::Io), 0);
            const ScopedCallPriority within(normal, CallPriority::AllParts);  // changes nothing
            EXPECT_EQ(GetPriority(Priority::Io), 0);
        }
        EXPECT_EQ(GetPriority(Priority::Scheduling), 0);
        EXPECT_EQ(GetPriority(Priority::Io), 2);
        const ScopedCallPriority none(lowered, 0);
        EXPECT_EQ(GetPriority(Priority::Io), 2);
    });
}

// An interface whose calls run at the priority of their caller.
struct Task : yva::IObject {
    static constexpr std::uint32_t iid = 0x51c3e90a;
    static const ProxyStubTableRow remoting;
    virtual result_t Run(std::uint32_t number, yva::IObject* object) = 0;
};
struct TaskProxy final : ProxyObject3<Task> {
    result_t Run(std::uint32_t number, yva::IObject* object) override { return Call(0, number, object); }
};
constexpr auto methods = MethodTable(Method<&Task::Run, In, In>(Controller::None, CallPriority::AllParts));
constinit const ProxyStubTableRow Task::remoting = MakeProxyStubRow<Task, TaskProxy>(methods);

TEST(PriorityTest, TravelsWithCallsThatAskForIt) {
    OnNewThread([] {
        using namespace std::literals;
        host::Host host(test::module);
        test::AnyObject object;
        test::RecordingConnection recorder(object);
        recorder.reply = std::string(8, '\0');
        host::Connection connection(host);
        CreationRecord record = host.services(true);
        // Calls go to the recorder, but objects are marshalled by the real client, so the handle
        // in the recorded request can be resolved when the stub gets it.
        record.connection = &recorder;
        record.marshaller = &connection.client;
        const ProxyStubTableRow& row = Task::remoting;
        void* memory = host.allocator.Allocate(ProxyBase6::proxySize());
        row.createProxy(memory)->Init(record, 1);
        const auto proxy = yva::intrusive_ptr<Task>::Adopt(static_cast<Task*>(memory));
        struct : host::Service<yva::IObject> {
            std::uint32_t Release() override { return priority = GetPriority(Priority::Io), Service::Release(); }
            std::int32_t priority = -1;
        } released;
        EXPECT_EQ(proxy->Run(5, nullptr), Ok);
        EXPECT_EQ(recorder.methodId, 0);
        platform::SetPriority(Priority::Io, 0);
        EXPECT_EQ(proxy->Run(5, &released), Ok);
        // Back to normal before the stub is called, so that a low priority seen in the target must
        // come from the request.
        platform::SetPriority(Priority::Io, 2);
        EXPECT_EQ(recorder.methodId, 0x8000);
        // Number 5 in four bytes, handle 1 in eight, a word of zero, then the four codes. The
        // 0x8000 in the method id goes with this extra word; the first call, at normal priority,
        // had the plain id 0.
        EXPECT_EQ(recorder.request, "\5\0\0\0\1\0\0\0\0\0\0\0\0\0\0\0\x40\x3e\x40\0"s);

        struct : host::Service<Task> {
            result_t Run(std::uint32_t, yva::IObject*) override { return priority = GetPriority(Priority::Io), Ok; }
            std::int32_t priority = -1;
        } target;
        void* place = host.allocator.Allocate(row.stubSize);
        const auto stub = yva::intrusive_ptr<IObjectStub2>::Adopt(
            static_cast<IObjectStub2*>(row.createStub(place, row, record, &target)));
        yva::vector_t<std::uint8_t> reply;
        EXPECT_EQ(stub->Invoke(recorder.methodId, reinterpret_cast<const std::uint8_t*>(recorder.request.data()),
                               static_cast<std::uint32_t>(recorder.request.size()), &reply,
                               static_cast<IConnection*>(&connection.server)),
                  Ok);
        EXPECT_EQ(target.priority, 0);
        // The last Release of the argument ran at 2, so the stub restores the priority before it
        // lets its arguments go.
        EXPECT_EQ(released.priority, 2);
        EXPECT_EQ(GetPriority(Priority::Io), 2);
    });
}

}  // namespace
