/*
 * Writes records of the application core to bytes and reads them back through the host's
 * serializer. The fixture supplies the host, typed Write and Read helpers and an allocator of its
 * own, whose counters show whether anything is still held at the end. The tests cover a record
 * that points to content of others, and a member whose type shares its id with the enclosing
 * record.
 */
#include <gtest/gtest.h>

#include "components/app_core/services.h"
#include "components/app_core/task_profiles.h"
#include "host/host.h"
#include "tests/support/bytes.h"
#include "tests/support/module.h"

// The unusual records of the application core.
namespace {

using namespace app_core;
using yva::result_t;
using yva::result::InvalidArgument;
using yva::result::Ok;

class AppCoreTest : public testing::Test {
protected:
    template <class Record>
    std::string Write(const Record& record) {
        std::string bytes;
        EXPECT_EQ(test::Write(serializer_, host_.allocator, &record, Record::typeDescriptor, bytes), Ok);
        return bytes;
    }
    template <class Record>
    result_t Read(const std::string& bytes, Record& record) {
        return test::Read(serializer_, bytes, &record, Record::typeDescriptor);
    }

    host::Host host_{test::module};
    host::Allocator allocator_;  // counts the blocks of a test
    // Taken from the host, so it has to be declared after it: members are initialized in the order
    // of their declaration.
    yva::remoting::ISerializer& serializer_ = *host_.services(true).serializer;
};

TEST_F(AppCoreTest, PolicyDataRefersToWhatOthersOwn) {
    yva::vector_t<yva::string16_t> texts{u"level"};
    {
        auto owned = yva::any_struct_t::Create(Credentials_55087a9e::typeDescriptor, nullptr, &allocator_);
        PolicyData data;
        // Only the address is stored, so the vector has to outlive the record.
        data.mandatoryFields.texts = &texts;
        data.config.object = owned.object();
        data.config.descriptor = owned.descriptor();
        data.config.allocator = yva::intrusive_ptr<yva::IAllocator>(&allocator_);
        const std::string written = Write(data);
        // The text as UTF-16 in little-endian order. The length of 10 is given because the literal
        // contains zeros, at which the string would otherwise end.
        EXPECT_NE(written.find(std::string("l\0e\0v\0e\0l\0", 10)), std::string::npos);

        PolicyData copy(data), assigned;
        assigned = copy;
        EXPECT_EQ(Write(assigned), written);
        const PolicyData moved(std::move(copy));
        EXPECT_EQ(Write(moved), written);
        // The move has to clear the source, so that only one record still refers to the object and
        // the allocator.
        EXPECT_EQ(copy.config.object, nullptr);
        EXPECT_EQ(copy.config.allocator, nullptr);

        // It can't be read: nobody would free the new content, and the old one belongs to somebody else.
        PolicyData empty;
        EXPECT_EQ(Read(written, empty), InvalidArgument);
        // Differs from the written text now, so a read that changed it before failing would be
        // noticed.
        texts[0] = u"other";
        EXPECT_EQ(Read(written, data), InvalidArgument);
        EXPECT_EQ(texts[0], u"other");
        EXPECT_EQ(data.config.object, owned.object());
    }
    // Checked after the inner block, when the records and the owner of the object are gone.
    EXPECT_EQ(allocator_.references(), 0u);
    EXPECT_EQ(allocator_.blocks(), 0);
}

TEST_F(AppCoreTest, AMemberCanHaveTheIdOfAnotherType) {
    EXPECT_EQ(TaskManagerConfiguration::serid, ProfileDatabaseConfiguration::serid);
    // A lookup by the shared id leads to the outer type, yet the inner record has to survive the
    // round trip below.
    EXPECT_EQ(host_.FindType(ProfileDatabaseConfiguration::serid), &TaskManagerConfiguration::typeDescriptor);
    TaskManagerConfiguration configuration, read;
    configuration.profileDatabaseConfiguration.location = u"profiles";
    EXPECT_EQ(Read(Write(configuration), read), Ok);
    EXPECT_EQ(read.profileDatabaseConfiguration.location, u"profiles");
}

}  // namespace
