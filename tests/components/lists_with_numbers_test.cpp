/*
 * Shows how a vector of records grows through its SerVectorHelper: entries are carried over,
 * numbers come out empty, and a resize that runs out of memory leaves the old records with their
 * numbers.
 */
#include <gtest/gtest.h>

#include "components/ui_services/host_records.h"
#include "serialization/describe.h"
#include "tests/support/memory.h"

namespace {

using ui_services::Record_1e71b0d5;

TEST(ListsWithNumbersTest, LoseTheirNumbersWhenAVectorGrows) {
    yva::vector_t<Record_1e71b0d5> records;
    const yva::SerVectorHelper& helper = yva::vectorHelper<Record_1e71b0d5>;
    ASSERT_EQ(helper.Resize(&records, 4), yva::result::Ok);
    for (Record_1e71b0d5& record : records) {
        record.member10.entries.emplace_back().texts[1] = "an entry with a text that needs memory";
        record.member10.numbers.push_back(7);
    }
    // Growing needs 1 + 4 * 2 = 9 blocks, so the limits 0 to 8 all fail.
    for (long allowed = 0; allowed < 9; ++allowed) {  // a block for all records, and two for each copy
        const test::MemoryLimit limit(allowed);
        EXPECT_EQ(helper.Resize(&records, 5), yva::result::OutOfMemory);
        EXPECT_EQ(records.size(), 4u);
        EXPECT_EQ(records[0].member10.numbers.size(), 1u);
    }
    ASSERT_EQ(helper.Resize(&records, 5), yva::result::Ok);
    EXPECT_EQ(records[3].member10.entries[0].texts[1], "an entry with a text that needs memory");
    EXPECT_TRUE(records[3].member10.numbers.empty());
}

}  // namespace
