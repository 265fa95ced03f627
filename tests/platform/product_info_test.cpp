#include "platform/product_info/product_info.h"

#include <elf.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <system_error>
#include <thread>

#include "tests/support/memory.h"
#include "yva/rtl/exception.h"

namespace {

constexpr char productLibrary[] = PRODUCT_INFO_DIRECTORY "/product_info.dll";

std::string libraries, registry;
int lookups = 0;
std::function<void()> onLookup;

}  // namespace

// These replace the functions of the platform layer, which are weak.
std::string platform::ModuleDirectory() {
    ++lookups;
    if (onLookup) onLookup();
    return libraries;
}
std::string platform::RegistryFile() {
    return ++lookups, registry;
}

namespace {

using namespace platform::product_info;

class ProductInfoTest : public testing::Test {
protected:
    // The values of the product's environment, by name.
    void SetRegistry(std::initializer_list<std::pair<const char*, const char*>> values) {
        registry = testing::TempDir() + "product_info_test" + std::to_string(getpid());
        std::ofstream file(registry);
        for (const auto& [name, value] : values) {
            file << "Software\\QuorvalexLab\\OXN21.3\\environment\\" << name << "=" << value << "\n";
        }
    }
    // The module relies on a file only when that hasn't changed for a while.
    static void WaitFor(const std::string& path) {
        const std::chrono::milliseconds moment(path == registry ? 100 : 1000);
        while (!platform::GetFileState(path, moment)) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    void TearDown() override {
        unsetenv("TEST_PRODUCT_INFO");
        std::remove(registry.c_str());
        registry = libraries = "";
    }
};

TEST_F(ProductInfoTest, HasBuiltInValuesWithoutTheProductsLibrary) {
    for (const char* directory : {"", "/nowhere/"}) {
        libraries = directory;
        const ProductInformation product = LoadProductInformation().value();
        EXPECT_EQ(product.texts[ProductInformation::registryKey], u"Software\\QuorvalexLab\\OXN21.3");
        EXPECT_EQ(product.version[0], 21u);
        EXPECT_EQ(product.version[2], 18u);
        std::u16string guid;
        for (const char16_t unit : std::u16string_view(product.texts[27])) {
            if (unit != u'-') guid += unit;
        }
        for (std::size_t i = 0; i < product.guid.size(); ++i) {
            char pair[3];
            std::snprintf(pair, sizeof(pair), "%02x", product.guid[i]);
            EXPECT_EQ(guid.substr(2 * i, 2), std::u16string(pair, pair + 2));
        }
    }
}

TEST_F(ProductInfoTest, AsksTheProductsLibrary) {
    WaitFor(productLibrary);
    libraries = PRODUCT_INFO_DIRECTORY "/";
    EXPECT_EQ(LoadProductInformation()->texts[ProductInformation::registryKey], u"Software\\Another product");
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
    struct Case {
        const char* name;
        std::u16string_view value;
    };
    for (const Case& each :
         {Case{"Plain", u"value"}, Case{"Missing", u""}, Case{"Unreadable", u""}, Case{"Foreign", u"C:\\T\u00e9st"},
          Case{"Raw", u"%Plain%"}, Case{"<%Nested%>", u"<value>"}, Case{"a\\%Directory%\\b", u"a\\dir\\b"},
          Case{"%Endless%", u""}, Case{"%Missing%", u""}, Case{"50%", u""}}) {
        EXPECT_EQ(GetEnvironmentValue(u"Software\\QuorvalexLab\\OXN21.3", each.name), each.value) << each.name;
    }
}

TEST_F(ProductInfoTest, ConnectionsHaveMoreTimeWhereTestsRun) {
    EXPECT_EQ(DefaultConnectionTimeLimit(), 60000u);
    for (const char* name : {"AutotestFacadeAssembly", "SkipRemoteConnectionCheckMask"}) {
        SetRegistry({{name, "1"}});
        EXPECT_EQ(DefaultConnectionTimeLimit(), 120000u);
    }
    std::remove(registry.c_str());
    EXPECT_EQ(DefaultConnectionTimeLimit(), 60000u);

    // As long as the file doesn't change, a look at its state is enough.
    SetRegistry({{"AutotestFacadeAssembly", "1"}});
    WaitFor(registry);
    EXPECT_EQ(DefaultConnectionTimeLimit(), 120000u);
    lookups = 0;
    EXPECT_EQ(DefaultConnectionTimeLimit(), 120000u);
    EXPECT_EQ(lookups, 1);
}

TEST_F(ProductInfoTest, ARegistryThatCannotBeReadForAMomentIsReadLater) {
    // A sanitizer needs files when it first sees a type.
    const std::system_error seen{std::error_code()};
    EXPECT_EQ(DefaultConnectionTimeLimit(), 60000u);

    SetRegistry({{"AutotestFacadeAssembly", "1"}});
    WaitFor(registry);
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    const rlimit none{0, files.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    const std::uint32_t meanwhile = DefaultConnectionTimeLimit();
    setrlimit(RLIMIT_NOFILE, &files);
    EXPECT_EQ(meanwhile, 60000u);
    EXPECT_EQ(DefaultConnectionTimeLimit(), 120000u);
}

TEST_F(ProductInfoTest, ARegistryForWhichThereIsNoMemoryIsNotTakenForAnEmptyOne) {
    SetRegistry({{"AutotestFacadeAssembly", "1"}});
    std::uint32_t found = 0;
    for (long blocks = 0; found == 0; ++blocks) {
        const test::MemoryLimit limit(blocks);
        try {
            found = DefaultConnectionTimeLimit();
        } catch (const std::bad_alloc&) {
        }
    }
    EXPECT_EQ(found, 120000u);
}

// A process asks the product's library only once. So each of these needs a new one.
class ProductLibraryTest : public ProductInfoTest {
protected:
    // Without the library, the limit is 120000. The library names a key where the registry has no values.
    void Expect(bool (*work)()) {
        testing::GTEST_FLAG(death_test_style) = "threadsafe";
        const auto run = [&] {
            alarm(30);  // in case that a thread waits for ever
            libraries = PRODUCT_INFO_DIRECTORY "/";
            SetRegistry({{"AutotestFacadeAssembly", "1"}});
            WaitFor(productLibrary);
            WaitFor(registry);
            const bool isRight = work();
            TearDown();  // std::exit would skip it
            std::exit(isRight ? 0 : 1);
        };
        EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
    }
    // Whether the module asks for nothing but the registry file any more.
    static bool IsSettled() {
        lookups = 0;
        DefaultConnectionTimeLimit();
        return lookups == 1;
    }
};

TEST_F(ProductLibraryTest, IsAskedAgainOnlyIfItRefuses) {
    Expect([] {
        setenv("TEST_PRODUCT_INFO", "80000046", 1);
        const bool isRight = DefaultConnectionTimeLimit() == 60000 && !IsSettled();
        unsetenv("TEST_PRODUCT_INFO");
        return isRight && DefaultConnectionTimeLimit() == 60000 && IsSettled();
    });
    Expect([] {
        libraries = "/nowhere/";
        return DefaultConnectionTimeLimit() == 120000 && IsSettled();
    });
    Expect([] {
        libraries = testing::TempDir() + "no_library" + std::to_string(getpid()) + "/";
        std::filesystem::create_directory(libraries);
        std::ofstream(libraries + "product_info.dll") << "no library";
        WaitFor(libraries + "product_info.dll");
        const bool isRight = DefaultConnectionTimeLimit() == 120000 && IsSettled();
        std::filesystem::remove_all(libraries);
        return isRight;
    });
}

// Loading half of it ends the process.
TEST_F(ProductLibraryTest, IsNotLoadedWhileItIsBeingCopied) {
    Expect([] {
        libraries = testing::TempDir() + "half_a_library" + std::to_string(getpid()) + "/";
        const std::string copy = libraries + "product_info.dll";
        std::filesystem::create_directory(libraries);
        // Without its table of sections, which tools may have moved or removed: the loader doesn't need it.
        const auto copyFile = [&](std::uintmax_t size) {
            std::filesystem::copy_file(productLibrary, copy, std::filesystem::copy_options::overwrite_existing);
            std::fstream(copy, std::ios::in | std::ios::out)
                .seekp(offsetof(Elf64_Ehdr, e_shoff))
                .write("\0\0\0\0\0\0\0", 8);
            std::filesystem::resize_file(copy, size);
        };
        const std::uintmax_t size = std::filesystem::file_size(productLibrary);
        bool isRight = true;
        // An installer may also give the file its full size first. Wherever the zeros begin, either the module notices
        // them, or they do no harm.
        for (std::uintmax_t part = 0; part < size; part += size / 500) {
            copyFile(part);
            std::filesystem::resize_file(copy, size);
            isRight &= platform::IsCutShort(copy) || platform::Library(copy);
        }
        for (const std::uintmax_t part : {std::uintmax_t{0}, size / 4}) {
            copyFile(part);
            WaitFor(copy);  // as if the installer were slow
            isRight &= DefaultConnectionTimeLimit() == 120000 && !IsSettled();
        }
        copyFile(size);
        isRight &= DefaultConnectionTimeLimit() == 120000 && !IsSettled();
        WaitFor(copy);
        isRight &= DefaultConnectionTimeLimit() == 60000 && IsSettled();
        std::filesystem::remove_all(libraries);
        return isRight;
    });
}

// As if a library made a record while it is loaded, and the first thread waited for the loader.
TEST_F(ProductLibraryTest, KeepsNoThreadWaitingForAnother) {
    Expect([] {
        std::uint32_t limit = 0;
        onLookup = [&, first = std::this_thread::get_id()] {
            if (std::this_thread::get_id() != first) return;
            std::thread([&] { limit = DefaultConnectionTimeLimit(); }).join();
        };
        return DefaultConnectionTimeLimit() == 60000 && limit == 60000;
    });
}

}  // namespace
