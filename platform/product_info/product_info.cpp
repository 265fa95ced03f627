#include "platform/product_info/product_info.h"

#include <array>
#include <atomic>
#include <system_error>

#include "platform/platform.h"
#include "yva/rtl/exception.h"
#include "yva/rtl/text.h"

namespace platform::product_info {
namespace {

constexpr std::uint32_t usualTimeLimit = 60000;

constexpr char source[] = "platform/product_info/product_info";

constexpr const char16_t* defaultTexts[] = {
    u"Product",
    u"Software\\QuorvalexLab",
    u"OXN21.3",
    u"Software\\QuorvalexLab",
    u"Software\\QuorvalexLab\\OXN21.3",
    u"QuorvalexLab",
    u"OXN21.3",
    u"QuorvalexLab\\OXN21.3",
    u"ZEB21NTR",
    u"ZEB21",
    u"oxn",
    u"6f1c2b80-3a57-4e0d-9b1e-2d4a6c8e0f13",
    u"oxn",
    u"oxn.exe",
    u"oxn",
    u"oxn.exe",
    u"OXN21.3",
    u"OXN21.3_PatchInstallator",
    u"oxnui",
    u"oxnui.exe",
    u"",
    u"",
    u"oxn",
    u"oxn.exe",
    u"oxn",
    u"oxn.exe",
    u"oxn.com",
    u"a4d7e913-58c2-4b6f-8e05-7c1f39b2d6a8",
    u"ZEB",
    u"QuorvalexLab.Yol.UI.Toasts",
};

// Empty for a program, which has no libraries of the product beside it.
std::string ProductInfoPath() {
    const std::string directory = ModuleDirectory();
    return directory.empty() ? directory : directory + "/product_info.dll";
}

yva::string16_t ReadEnvironmentRegistryValue(const ProductInformation& product, std::u16string_view name) {
    const std::u16string key = std::u16string(product.texts[ProductInformation::registryKey]) + u"\\environment";
    return yva::string16_t(RegistryValue(key, name));
}

// Replaces all placeholders, also those in their values. False
// if there is none. If this would never end, the text is empty.
bool ExpandEnvironmentPlaceholders(const ProductInformation& product, yva::string16_t& text) {
    constexpr int tooMany = 15;
    const auto find = [&](std::size_t from) { return std::u16string_view(text).find(u'%', from); };
    int count = 0;
    for (std::size_t at = 0;;) {
        const std::size_t begin = find(at);
        const std::size_t end = begin == std::u16string_view::npos ? begin : find(begin + 1);
        if (end == std::u16string_view::npos) return count != 0;
        if (++count == tooMany) {
            text.resize(0);
            return true;
        }
        const yva::string16_t read =
            ReadEnvironmentRegistryValue(product, std::u16string_view(text).substr(begin + 1, end - begin - 1));
        std::u16string_view value = read;
        // A value that is part of a path must not double the separators.
        if (begin > 0 && text[begin - 1] == u'\\' && value.starts_with(u'\\')) value.remove_prefix(1);
        if (value.ends_with(u'\\') && end + 1 < text.size() && text[end + 1] == u'\\') value.remove_suffix(1);
        text.replace(begin, end + 1 - begin, value);
        at = begin;
    }
}

}  // namespace

ProductInformation::ProductInformation() {
    for (std::size_t i = 0; i < texts.size(); ++i) texts[i] = defaultTexts[i];
}

ProductInformation LoadProductInformation() {
    ProductInformation product;
    const std::string path = ProductInfoPath();
    if (path.empty()) return product;
    const Library library(path);
    if (!library) {
        if (GetFileState(path) == 0u) return product;
        throw std::system_error(std::make_error_code(std::errc::resource_unavailable_try_again), path);
    }

    using GetProductVersionInfo2 = yva::result_t (*)(ProductInformation*);
    const auto fill = reinterpret_cast<GetProductVersionInfo2>(library.Find("GetProductVersionInfo2"));
    constexpr std::uint32_t procedureNotFound = 127;
    if (!fill) throw yva::CheckResultFailedException::OfSystem(source, 489, procedureNotFound);
    const yva::result_t code = fill(&product);
    if (yva::Failed(code)) throw yva::CheckResultFailedException(source, 490, code);
    return product;
}

yva::string16_t GetEnvironmentValue(const ProductInformation& product, std::string_view name) {
    yva::string16_t text = yva::Widen(name);
    return ExpandEnvironmentPlaceholders(product, text) ? text : ReadEnvironmentRegistryValue(product, text);
}

namespace {

std::uint32_t FindConnectionTimeLimit() try {
    static constinit FoundOnce<ProductInformation> found;
    const ProductInformation& product = found.Get(LoadProductInformation);
    const bool patient = !GetEnvironmentValue(product, "SkipRemoteConnectionCheckMask").empty() ||
                         !GetEnvironmentValue(product, "AutotestFacadeAssembly").empty();
    return patient ? 120000 : usualTimeLimit;
} catch (const yva::CheckResultFailedException&) {
    return usualTimeLimit;
}

}  // namespace

// A peer can make thousands of records that need it, so it is found anew only after a change of the files behind it.
std::uint32_t DefaultConnectionTimeLimit() try {
    struct Known {
        std::uint32_t files = 0;  // the state of both
        std::uint32_t limit = 0;
    };
    static constinit std::atomic<Known> last;

    const auto registry = GetFileState(RegistryFile()), library = GetFileState(ProductInfoPath());
    if (!registry || !library) return FindConnectionTimeLimit();
    const std::uint32_t files = 31 * *registry + *library;
    Known known = last;
    if (known.limit == 0 || known.files != files) last = known = {files, FindConnectionTimeLimit()};
    return known.limit;
} catch (const std::system_error&) {
    return usualTimeLimit;  // a file can't be read now, but perhaps the next time
}

}  // namespace platform::product_info
