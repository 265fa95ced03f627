/*
 * Objects are created the way a host does it: a class id yields a factory, and the factory builds
 * the object with services from a locator. The fixture supplies a counting allocator and a tracer
 * through that locator. After each test it checks that the module could be unloaded and that no
 * block or reference is left, so every test is also a leak test.
 */
#include "yva/rtl/module.h"

#include <gtest/gtest.h>

#include "components/components.h"
#include "tests/support/module.h"

namespace {

using yva::result_t;
using yva::result::Code;
using yva::result::Ok;

class ModuleTest : public testing::Test {
protected:
    void SetUp() override {
        locator_.Offer(yva::IAllocator::iid, &allocator_);
        locator_.Offer(yva::ITracer::iid, &tracer_);
    }
    // Runs after the test body, whose smart pointers are gone by then. The locator still offers
    // both services at this point, so an offer must not count as a reference.
    void TearDown() override {
        EXPECT_EQ(yvaCanUnloadModule(), Ok);
        EXPECT_EQ(allocator_.blocks(), 0);
        EXPECT_EQ(allocator_.references() + tracer_.references() + locator_.references(), 0u);
    }
    // The factory is released on return, so the created object has to live on without it. Failures
    // of CreateInstance are passed to the caller, whereas a missing factory fails the test here.
    result_t Create(std::uint32_t classId, std::uint32_t iid, void** out) {
        yva::intrusive_ptr<yva::IObjectFactory> factory;
        EXPECT_EQ(yvaGetObjectFactory(&locator_, classId, factory.Receive()), Ok);
        return factory->CreateInstance(&locator_, iid, out);
    }

    host::Allocator allocator_;
    host::Tracer tracer_;
    host::Locator locator_;
};

constexpr std::uint32_t registryId = 0x27c1bd28, proxyStubId = 0x1b9bfebd;

TEST_F(ModuleTest, HandsOutAFactoryForEveryClassIdAndForNoOther) {
    for (const auto& component : components::known) {
        for (const std::uint32_t classId : component.classIds) {
            yva::intrusive_ptr<yva::IObject> factory;
            // A factory needs no locator. It is only creating an instance that does.
            EXPECT_EQ(yvaGetObjectFactory(nullptr, classId, factory.Receive()), Ok) << std::hex << classId;
            // The living factory alone must keep the module loaded.
            EXPECT_EQ(yvaCanUnloadModule(), yva::result::False);
        }
    }
    for (const std::uint32_t classId : {0u, 0xffffffffu, 0x12345678u}) {
        // Starts as a valid address, so that the null below proves the call has written to it.
        void* out = &locator_;
        EXPECT_EQ(yvaGetObjectFactory(&locator_, classId, &out), yva::result::NotImplemented);
        EXPECT_EQ(out, nullptr);
    }
    EXPECT_EQ(yvaGetObjectFactory(&locator_, registryId, nullptr), yva::result::InvalidArgument);
}

TEST_F(ModuleTest, AnObjectAnswersThroughAllOfItsFacets) {
    struct Case {
        std::uint32_t classId;
        std::vector<std::uint32_t> iids;
    };
    for (const Case& each : {Case{registryId, {0, 0xa53230cb, 0xfe7da4e6}},
                             Case{proxyStubId, {0, 0x0cb0db9c, 0x1058c6cd, 0x75d05098, 0xa96f285b}}}) {
        yva::intrusive_ptr<yva::IObject> object;
        ASSERT_EQ(Create(each.classId, 0, object.Receive()), Ok);
        for (const std::uint32_t iid : each.iids) {
            yva::intrusive_ptr<yva::IObject> facet;
            ASSERT_EQ(object->QueryInterface(iid, facet.Receive()), Ok) << std::hex << iid;
            // One reference is held by object, one by facet, and this adds the third. Releasing
            // through the other pointer gives 2, which shows that all facets share one count. Once
            // facet goes out of scope the count is 1 again for the next id.
            EXPECT_EQ(facet->AddRef(), 3u);
            EXPECT_EQ(object->Release(), 2u);
        }
        EXPECT_EQ(object->QueryInterface(0, nullptr), yva::result::InvalidArgument);
        void* out = &locator_;
        EXPECT_EQ(object->QueryInterface(0x12345678, &out), yva::result::InterfaceNotSupported);
        EXPECT_EQ(out, nullptr);
        EXPECT_EQ(Create(each.classId, 0x12345678, &out), yva::result::InterfaceNotSupported);
    }
}

// Refuses a service at the listed requests, counted from 1.
struct Moody final : host::Service<yva::IServiceLocator> {
    Moody(yva::IServiceLocator& locator, std::uint32_t refused, std::vector<int> refusals)
        : locator_(locator), refused_(refused), refusals_(std::move(refusals)) {}
    result_t GetService(std::uint32_t iid, std::uint32_t reserved, void** out) override {
        // Only requests for the refused id are counted, because the first condition skips the
        // increment for others. With refusals {2}, the first such request passes and the second
        // fails.
        if (iid != refused_ || std::ranges::find(refusals_, ++asked_) == refusals_.end()) {
            return locator_.GetService(iid, reserved, out);
        }
        *out = test::garbage;
        // The output holds garbage at this point, so a caller that uses it despite the error code
        // gets caught.
        return Code(0x80000045);
    }

private:
    yva::IServiceLocator& locator_;
    std::uint32_t refused_;
    std::vector<int> refusals_;
    int asked_ = 0;
};

TEST_F(ModuleTest, GivesBackEverythingWhenAServiceIsRefused) {
    struct Case {
        const char* name;
        std::uint32_t refused;
        std::vector<int> refusals;
        std::size_t lines;
    };
    // Refusing the allocator at once leaves no line, but refusing it later, for the object itself,
    // leaves one. The tracer is asked for again when the line is to be written: refused once, it
    // still reports the failure, and refused twice, there is nowhere to write.
    for (const Case& each : {Case{"no allocator", yva::IAllocator::iid, {1}, 0},
                             Case{"no allocator for the object itself", yva::IAllocator::iid, {2}, 1},
                             Case{"no tracer for the object, but one for the line", yva::ITracer::iid, {1}, 1},
                             Case{"no tracer at all", yva::ITracer::iid, {1, 2}, 0}}) {
        SCOPED_TRACE(each.name);
        Moody moody(locator_, each.refused, each.refusals);
        yva::intrusive_ptr<yva::IObjectFactory> factory;
        ASSERT_EQ(yvaGetObjectFactory(&moody, proxyStubId, factory.Receive()), Ok);
        void* out = &locator_;
        EXPECT_EQ(factory->CreateInstance(&moody, 0, &out), Code(0x80000045));
        // The garbage from the locator must not get through to the caller.
        EXPECT_EQ(out, nullptr);
        EXPECT_EQ(allocator_.blocks(), 0);
        const auto lines = tracer_.TakeLines();
        ASSERT_EQ(lines.size(), each.lines);
        if (!lines.empty()) {
            // Finding the text at position 0 means that the line starts with it. The interface id
            // and place that follow are left open.
            EXPECT_EQ(lines[0].find("Exception during object construction: GetInterfaceException - 0x80000045"), 0u);
        }
    }
    yva::intrusive_ptr<yva::IObjectFactory> factory;
    ASSERT_EQ(yvaGetObjectFactory(nullptr, registryId, factory.Receive()), Ok);
    void* out = &locator_;
    EXPECT_EQ(factory->CreateInstance(nullptr, 0, &out), yva::result::InvalidArgument);
    EXPECT_EQ(out, nullptr);
    EXPECT_EQ(factory->CreateInstance(&locator_, 0, nullptr), yva::result::InvalidArgument);
}

TEST_F(ModuleTest, WithoutMemoryNothingIsBuiltAndNothingLost) {
    for (const auto& component : components::known) {
        for (const std::uint32_t classId : component.classIds) {
            // The first allocation fails. Create still expects to get a factory, so obtaining one
            // must not depend on this allocator.
            allocator_.FailAfter(0);
            void* out = &locator_;
            EXPECT_EQ(Create(classId, 0, &out), yva::result::OutOfMemory);
            EXPECT_EQ(out, nullptr);
            // Lifts the limit. The line checked next was written while allocations still failed,
            // so reporting exhausted memory must work without getting any.
            allocator_.FailAfter(-1);
            EXPECT_EQ(tracer_.TakeLines(),
                      std::vector<std::string>{"Exception during object construction: std::bad_alloc"});
        }
    }
}

}  // namespace
