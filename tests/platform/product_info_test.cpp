#include "platform/product_info/product_info.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "yva/rtl/exception.h"

namespace {

using namespace platform::product_info;

class ProductInfoTest : public testing::Test {
protected:
    // The values of the product's environment, by name.
    void SetRegistry(std::initializer_list<std::pair<const char*, const char*>> values) {
        std::ofstream file(registry_);
        for (const auto& [name, value] : values) {
            file << "Software\\QuorvalexLab\\OXN21.3\\environment\\" << name << "=" << value << "\n";
        }
        setenv("METAINFO_REGISTRY", registry_.c_str(), 1);
    }
    void TearDown() override {
        for (const char* name : {"METAINFO_REGISTRY", "METAINFO_LIBRARIES", "TEST_PRODUCT_INFO"}) unsetenv(name);
        std::remove(registry_.c_str());
    }

    const std::string registry_ = testing::TempDir() + "product_info_test" + std::to_string(getpid());
};

TEST_F(ProductInfoTest, HasBuiltInValuesWithoutTheProductsLibrary) {
    for (const char* directory : {"", "product_info", "/nowhere"}) {  // a relative place is no place
        setenv("METAINFO_LIBRARIES", directory, 1);
        const ProductInformation product = LoadProductInformation();
        EXPECT_EQ(product.texts[ProductInformation::registryKey], u"Software\\QuorvalexLab\\OXN21.3");
        EXPECT_EQ(product.version[0], 21u);
        EXPECT_EQ(product.version[2], 18u);
        // The bytes of the GUID stand in the order of its text.
        const auto text = product.texts[ProductInformation::guidText];
        char first[3];
        std::snprintf(first, sizeof(first), "%02x", product.guid[0]);
        EXPECT_EQ(text[0], static_cast<char16_t>(first[0]));
        EXPECT_EQ(text[1], static_cast<char16_t>(first[1]));
    }
}

TEST_F(ProductInfoTest, AsksTheProductsLibrary) {
    setenv("METAINFO_LIBRARIES", PRODUCT_INFO_DIRECTORY, 1);
    EXPECT_EQ(LoadProductInformation().texts[ProductInformation::registryKey], u"Software\\Other");
    setenv("TEST_PRODUCT_INFO", "80000046", 1);
    EXPECT_EQ(yva::ResultOf([] { LoadProductInformation(); }), yva::result::InvalidArgument);
}

TEST_F(ProductInfoTest, ExpandsPlaceholdersInNames) {
    SetRegistry({{"Plain", "value"},
                 {"Nested", "%Plain%"},
                 {"Directory", "\\dir\\"},
                 {"Endless", "%Endless%"},
                 {"Raw", "%Plain%"},
                 {"Foreign", "C:\\T\u00e9st"},
                 {"Unreadable", "\xff"}});
    const ProductInformation product;
    struct Case {
        const char* name;
        std::u16string_view value;
    };
    for (const Case& each :
         {Case{"Plain", u"value"}, Case{"Missing", u""}, Case{"Unreadable", u""}, Case{"Foreign", u"C:\\T\u00e9st"},
          Case{"Raw", u"%Plain%"}, Case{"<%Nested%>", u"<value>"}, Case{"a\\%Directory%\\b", u"a\\dir\\b"},
          Case{"%Endless%", u""}, Case{"%Missing%", u""}, Case{"50%", u""}}) {
        EXPECT_EQ(GetEnvironmentValue(product, each.name), each.value) << each.name;
    }
}

TEST_F(ProductInfoTest, ConnectionsHaveMoreTimeWhereTestsRun) {
    setenv("METAINFO_LIBRARIES", PRODUCT_INFO_DIRECTORY, 1);
    setenv("TEST_PRODUCT_INFO", "80000046", 1);
    EXPECT_EQ(DefaultConnectionTimeLimit(), 60000u);
    unsetenv("METAINFO_LIBRARIES");
    EXPECT_EQ(DefaultConnectionTimeLimit(), 60000u);
    for (const char* name : {"AutotestFacadeAssembly", "SkipRemoteConnectionCheckMask"}) {
        SetRegistry({{name, "1"}});
        EXPECT_EQ(DefaultConnectionTimeLimit(), 120000u);
    }
}

}  // namespace
