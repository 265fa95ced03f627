#include <gtest/gtest.h>

#include <cstring>
#include <ctime>

#include "host/host.h"
#include "serialization/describe.h"
#include "tests/support/bytes.h"

// How hosts see the different members of records, and how the small host reads and writes them.
namespace test {

enum class Level : std::uint32_t;

struct Header {
    static constexpr std::uint32_t serid = 0x1001;
    static const yva::TypeDescriptor typeDescriptor;
    yva::range_t<char> name;
};

// Described elsewhere: all that is known here is its virtual destructor.
struct Schedule {
    static constexpr std::uint32_t serid = 0x1002;
    virtual ~Schedule() { ++destroyed; }
    static inline int destroyed = 0;
    std::uint32_t interval = 5;
};
struct WeeklySchedule : Schedule {
    static constexpr std::uint32_t serid = 0x1003;
    static const yva::TypeDescriptor typeDescriptor;
    std::array<bool, 7> days = {};
};

struct Plan {
    static constexpr std::uint32_t serid = 0x1004;
    static const yva::TypeDescriptor typeDescriptor;
    yva::owned_struct_t<Schedule> schedule;
};

// Owns nothing.
struct Request {
    static constexpr std::uint32_t serid = 0x1005;
    static const yva::TypeDescriptor typeDescriptor;
    yva::range_t<char> url = {};
    yva::range_t<Header> headers = {};
    yva::range_t<std::uint8_t> body = {};
};

// Written by hand. It differs from other optionals only in how it is copied.
struct LastingNumber : yva::optional_t<std::uint32_t> {};

}  // namespace test

template <>
inline constexpr yva::PolicyType yva::policyType<test::Level>{0x1006, "PolicyValue<Level>"};
template <>
inline constexpr yva::PolicyType yva::policyType<yva::vector_t<test::Level>>{0x1007, "PolicyValue<levels>"};
template <>
struct yva::Describe<test::LastingNumber> : yva::Describe<yva::optional_t<std::uint32_t>> {};

namespace test {
namespace {

using namespace yva::result;
using yva::Field;
using yva::result_t;
using Levels = yva::vector_t<Level>;

constinit const yva::FieldEntry headerFields[] = {Field<yva::range_t<char>>("name", 0), yva::endOfFields};
constinit const yva::FieldEntry weeklyFields[] = {
    yva::BaseField<Schedule>(), Field<std::array<bool, 7>>("days", offsetof(WeeklySchedule, days)), yva::endOfFields};
constinit const yva::FieldEntry planFields[] = {Field<yva::owned_struct_t<Schedule>>("schedule", 0), yva::endOfFields};
constinit const yva::FieldEntry requestFields[] = {Field<yva::range_t<char>>("url", offsetof(Request, url)),
                                                   Field<yva::range_t<Header>>("headers", offsetof(Request, headers)),
                                                   Field<yva::range_t<std::uint8_t>>("body", offsetof(Request, body)),
                                                   yva::endOfFields};

}  // namespace

constinit const yva::TypeDescriptor Header::typeDescriptor = yva::MakeDescriptor<Header>("Header", headerFields);
constinit const yva::TypeDescriptor WeeklySchedule::typeDescriptor =
    yva::MakeDescriptor<WeeklySchedule>("WeeklySchedule", weeklyFields);
constinit const yva::TypeDescriptor Plan::typeDescriptor = yva::MakeDescriptor<Plan>("Plan", planFields);
constinit const yva::TypeDescriptor Request::typeDescriptor = yva::MakeDescriptor<Request>("Request", requestFields);

namespace {

TEST(MembersTest, EachFormHasItsEntry) {
    struct Case {
        yva::FieldEntry entry;
        std::uint32_t kind, flags, size;
        bool hasReference;
    };
    for (const Case& each :
         {Case{Field<std::array<bool, 7>>("", 0), 0x26, 0x4000, 7, true},
          Case{Field<std::array<char, 2>>("", 0), 0x07, 0x4000, 2, true},
          Case{yva::WithoutHelper(Field<std::array<std::uint8_t, 16>>("", 0)), 0x0f, 0x4000, 16, false},
          Case{Field<float>("", 0), 0x44, 0, 4, false}, Case{Field<LastingNumber>("", 0), 0x12, 0x25, 8, true},
          Case{Field<yva::kept_optional_t<Plan>>("", 0), Plan::serid, 0x25, 25, true},
          Case{planFields[0], Schedule::serid, 0x30000, 24, false}, Case{requestFields[0], 0x07, 0x2000, 16, true},
          Case{requestFields[1], Header::serid, 0x20012000, 16, true}, Case{requestFields[2], 0x29, 0, 16, false},
          Case{Field<yva::PolicyValue<Level>>("", 0), 0x1006, 0x20010000, 0, true}}) {
        SCOPED_TRACE(testing::Message() << std::hex << each.kind << " " << each.flags);
        EXPECT_EQ(each.entry.kind, each.kind);
        EXPECT_EQ(each.entry.flags, each.flags);
        EXPECT_EQ(each.entry.size, each.size);
        EXPECT_EQ(each.entry.reference != nullptr, each.hasReference);
    }
    const auto& range = *static_cast<const yva::TypeReference*>(requestFields[1].reference);
    EXPECT_EQ(range.inner, &yva::rangeHelper<Header>);
    EXPECT_EQ(*range.slot, nullptr);
    const yva::TypeDescriptor* element = nullptr;
    EXPECT_EQ(yva::rangeHelper<Header>.GetElementDescriptor(&element), Ok);
    EXPECT_EQ(element, &Header::typeDescriptor);
}

class MemberValuesTest : public testing::Test {
protected:
    MemberValuesTest() {
        for (const yva::TypeDescriptor* type : {&WeeklySchedule::typeDescriptor, &Plan::typeDescriptor}) {
            provider_.Add(type);
        }
    }
    void TearDown() override { EXPECT_EQ(allocator_.blocks(), 0); }

    template <class T>
    result_t Write(const T& record, std::string& bytes) {
        return test::Write(serializer_, allocator_, &record, T::typeDescriptor, bytes);
    }
    template <class T>
    result_t Read(const std::string& bytes, T& record) {
        return test::Read(serializer_, bytes, &record, T::typeDescriptor);
    }

    host::Allocator allocator_;
    host::MetaInfoProvider provider_;
    host::Serializer serializer_{provider_, allocator_};
};

TEST_F(MemberValuesTest, WhatARangeLeadsToIsWrittenButNeverRead) {
    char text[] = "text";
    Header header{{text, text + 4}};
    std::uint8_t body[] = {1, 2, 3};
    for (const Request& request : {Request{.url = {text, text + 4}}, Request{.headers = {&header, &header + 1}},
                                   Request{.body = {body, body + 3}}}) {
        std::string bytes;
        EXPECT_EQ(Write(request, bytes), Ok);
        Request read;
        EXPECT_EQ(Read(bytes, read), Unexpected);
        EXPECT_EQ(read.url.end, nullptr);
        EXPECT_EQ(read.body.end, nullptr);

        // Nothing was read into borrowed memory.
        char lent[] = "lent";
        Header lentHeader{{lent, lent + 4}};
        std::uint8_t lentBody[] = {7, 8, 9};
        read = {{lent, lent + 4}, {&lentHeader, &lentHeader + 1}, {lentBody, lentBody + 3}};
        EXPECT_EQ(Read(bytes, read), Unexpected);
        EXPECT_STREQ(lent, "lent");
        EXPECT_EQ(lentHeader.name.end, lent + 4);
        EXPECT_EQ(lentBody[0], 7);
    }
    std::string bytes;
    EXPECT_EQ(Write(Request{.body = {body, body + 3}}, bytes), Ok);
    EXPECT_EQ(bytes, std::string("\0\0\0\0\0\0\0\0\3\0\0\0\1\2\3", 15));  // as a vector of bytes is written
    Request read{.url = {text, text + 4}};
    EXPECT_EQ(Write(Request(), bytes), Ok);
    EXPECT_EQ(Read(bytes, read), Ok);
    EXPECT_EQ(read.url.end, text);
}

TEST_F(MemberValuesTest, AnOwnerTakesOnlyRecordsOfItsType) {
    Plan plan, read;
    plan.schedule = yva::any_struct_t::Create(WeeklySchedule::typeDescriptor, nullptr, &allocator_);
    static_cast<WeeklySchedule*>(plan.schedule.object())->days[3] = true;
    std::string bytes;
    EXPECT_EQ(Write(plan, bytes), NotFound);  // nobody describes the base of the schedule
    const yva::TypeDescriptor schedule{.id = Schedule::serid, .fields = &yva::endOfFields};
    provider_.Add(&schedule);
    ASSERT_EQ(Write(plan, bytes), Ok);
    bytes[4] = 2;  // the first of the seven days
    ASSERT_EQ(Read(bytes, read), Ok);
    const auto& days = static_cast<WeeklySchedule*>(read.schedule.object())->days;
    for (std::size_t i = 0; i < days.size(); ++i) {
        std::uint8_t day = 0;
        std::memcpy(&day, &days[i], 1);
        EXPECT_EQ(day, i == 0 || i == 3);
    }
    const std::uint32_t other = Plan::serid;
    std::memcpy(bytes.data(), &other, sizeof(other));
    EXPECT_EQ(Read(bytes, read), InvalidArgument);
}

// Hosts may leave out the descriptor of an owned record.
TEST_F(MemberValuesTest, OneOfUnknownTypeCanOnlyBeDestroyed) {
    Plan plan;
    plan.schedule = yva::any_struct_t::Create(WeeklySchedule::typeDescriptor, nullptr, &allocator_);
    std::memset(reinterpret_cast<char*>(&plan.schedule) + sizeof(void*), 0, sizeof(void*));
    EXPECT_THROW(Plan(std::as_const(plan)), std::bad_alloc);
    std::string bytes;
    EXPECT_EQ(Write(plan, bytes), NotFound);
    const int destroyed = Schedule::destroyed;
    plan = Plan();
    EXPECT_EQ(Schedule::destroyed, destroyed + 1);
}

TEST_F(MemberValuesTest, PolicyValuesKeepTheirFlags) {
    yva::PolicyValue<Levels> value, read;
    value.ZQPRSS_Val.push_back(Level{3});
    value.ZQPRSS_ValLck = true;
    const yva::TypeDescriptor& type = yva::PolicyValue<Levels>::typeDescriptor;
    EXPECT_EQ(type.id, 0x1007u);
    EXPECT_STREQ(type.name, "PolicyValue<levels>");
    EXPECT_STREQ(type.fields[2].name, "ZQPRSS_ValLck");
    std::string bytes;
    ASSERT_EQ(Write(value, bytes), Ok);
    ASSERT_EQ(Read(bytes, read), Ok);
    EXPECT_EQ(read.ZQPRSS_Val, value.ZQPRSS_Val);
    EXPECT_FALSE(read.ZQPRSS_Mnd);
    EXPECT_TRUE(read.ZQPRSS_ValLck);
}

TEST(MembersTest, TimesCountFromTheYear1601) {
    constexpr std::uint64_t second = 10'000'000, until1970 = 11'644'473'600;
    const auto now = static_cast<std::uint64_t>(time(nullptr));
    EXPECT_NEAR(static_cast<double>(yva::CurrentTime().ticks / second - until1970), static_cast<double>(now), 5);
}

}  // namespace
}  // namespace test
