#include "serialization/variant_value.h"

#include <gtest/gtest.h>

#include "components/browser_protection/browsers.h"
#include "components/performance_tools/performance_tools.h"
#include "host/services.h"

namespace {

using yva::abi_v1_allocator;
using yva::VariantValue;

using Bytes = std::array<std::uint8_t, 48>;

class VariantValueTest : public testing::Test {
protected:
    // One value of every code that owns something, and one that does not.
    std::vector<VariantValue> Values() {
        const abi_v1_allocator allocator(&allocator_);
        std::vector<VariantValue> values;
        values.emplace_back(VariantValue::Value32, std::uint32_t{5});
        values.emplace_back(VariantValue::Object, yva::intrusive_ptr<yva::IObject>(&object_));
        values.emplace_back(VariantValue::String8, yva::string8_t("longer than the string itself", allocator));
        values.emplace_back(VariantValue::String16, yva::string16_t(u"longer than the string itself", allocator));
        values.emplace_back(
            VariantValue::Struct,
            yva::any_struct_t::Create(performance_tools::LargeFileInfo::typeDescriptor, nullptr, &allocator_));
        yva::vector_t<std::uint8_t> bytes(allocator);
        bytes.resize(9);
        values.emplace_back(VariantValue::Bytes, std::move(bytes));
        return values;
    }
    void TearDown() override {
        EXPECT_EQ(allocator_.blocks(), 0);
        EXPECT_EQ(allocator_.references() + object_.references(), 0u);
    }

    host::Allocator allocator_;
    host::Tracer object_;
};

TEST_F(VariantValueTest, AnyValueTakesThePlaceOfAnyOther) {
    for (const VariantValue& source : Values()) {
        for (VariantValue& target : Values()) {
            target = source;
            EXPECT_EQ(target.code(), source.code());
            VariantValue moved(std::move(target));
            EXPECT_EQ(target.code(), source.code());  // the source keeps its type, and is empty
            target = std::move(moved);
            EXPECT_EQ(moved.code(), VariantValue::Empty);
            EXPECT_EQ(moved.As<Bytes>(), Bytes{});  // no address is left that a host could send
            const VariantValue& itself = target;
            target = itself;
            EXPECT_EQ(target.code(), source.code());
            if (source.code() == VariantValue::String16) {
                EXPECT_EQ(target.As<yva::string16_t>(), source.As<yva::string16_t>());
            }
            if (source.code() == VariantValue::Value32) {
                EXPECT_EQ(target.As<std::uint32_t>(), 5u);
            }
        }
    }
}

TEST_F(VariantValueTest, MayTakeTheValueOfAPartOfItself) {
    using browser_protection::PropertyCondition;
    const char16_t* text = u"longer than the string itself";
    VariantValue value(VariantValue::Struct,
                       yva::any_struct_t::Create(PropertyCondition::typeDescriptor, nullptr, &allocator_));
    VariantValue& part = static_cast<PropertyCondition*>(value.As<yva::any_struct_t>().object())->value;
    part = VariantValue(VariantValue::String16, yva::string16_t(text, abi_v1_allocator(&allocator_)));
    value = part;
    EXPECT_EQ(value.As<yva::string16_t>(), text);
}

TEST_F(VariantValueTest, IsEmptyWhenANewValueCannotBeCopied) {
    const auto values = Values();
    for (const VariantValue& source : values) {
        if (source.code() == VariantValue::Value32 || source.code() == VariantValue::Object) continue;
        VariantValue target(VariantValue::Value32, std::uint32_t{5});
        allocator_.FailAfter(0);
        EXPECT_THROW(target = source, std::bad_alloc);
        allocator_.FailAfter(-1);
        EXPECT_EQ(target.code(), VariantValue::Empty);
        EXPECT_EQ(target.As<Bytes>(), Bytes{});
    }
}

TEST_F(VariantValueTest, AReferenceOwnsNothing) {
    yva::string16_t text(u"longer than the string itself", abi_v1_allocator(&allocator_));
    {
        const VariantValue reference(0x4000 + VariantValue::String16, &text);
        const VariantValue copy(reference);
        EXPECT_EQ(copy.As<yva::string16_t*>(), &text);
    }
    EXPECT_EQ(text.size(), 29u);
}

}  // namespace
