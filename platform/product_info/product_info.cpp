// All of this is for one default: how long a connection may take to be made. Products that are being tested get more
// time. The registry file says which these are, under a key that only the product's own library knows, and an installer
// may be copying that library at this moment.
#include "platform/product_info/product_info.h"

#include <atomic>
#include <chrono>
#include <optional>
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
    return directory.empty() ? directory : directory + "product_info.dll";
}

yva::string16_t ReadEnvironmentRegistryValue(const std::u16string& registryKey, std::u16string_view name) {
    return yva::string16_t(RegistryValue(registryKey + u"\\environment", name));
}

// Replaces all placeholders, also those in their values. False
// if there is none. If this would never end, the text is empty.
bool ExpandEnvironmentPlaceholders(const std::u16string& registryKey, yva::string16_t& text) {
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
            ReadEnvironmentRegistryValue(registryKey, std::u16string_view(text).substr(begin + 1, end - begin - 1));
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

std::optional<ProductInformation> LoadProductInformation() {
    const std::string path = ProductInfoPath();
    constexpr std::chrono::seconds installing(1);
    const std::optional<std::uint32_t> state = GetFileState(path, installing);
    if (state == 0u) return ProductInformation();  // without waiting for the loader
    if (!state || IsCutShort(path)) return {};
    const Library library(path);
    if (!library) return ProductInformation();

    ProductInformation product;  // it ends before the library, which may have given the texts an allocator of its own
    using GetProductVersionInfo2 = yva::result_t (*)(ProductInformation*);
    const auto fill = reinterpret_cast<GetProductVersionInfo2>(library.Find("GetProductVersionInfo2"));
    constexpr std::uint32_t procedureNotFound = 127;
    if (!fill) throw yva::CheckResultFailedException::OfSystem(source, 489, procedureNotFound);
    const yva::result_t code =
        yva::ResultOf([&] { return fill(&product); });  // an exception would end after the library
    if (yva::Failed(code)) throw yva::CheckResultFailedException(source, 490, code);
    for (yva::string16_t& text : product.texts) text = yva::string16_t(std::u16string_view(text));
    return product;
}

yva::string16_t GetEnvironmentValue(const std::u16string& registryKey, std::string_view name) {
    yva::string16_t text = yva::Widen(name);
    return ExpandEnvironmentPlaceholders(registryKey, text) ? text : ReadEnvironmentRegistryValue(registryKey, text);
}

namespace {

// Keeps the first text that it gets, as long as the module is loaded. Nobody waits for another thread: that may have to
// wait for the loader, or be missing in a forked process. There is nothing to destroy, because threads may run until
// the end of the process.
class KeptText {
public:
    std::optional<std::u16string> Get() const {
        if (state_ != State::Kept) return {};
        return text_;
    }
    // Returns the text that counts from now on, which may be that of another thread. A text without room is cut: no
    // registry has such a long key.
    std::u16string Keep(const std::u16string& text) {
        State none = State::None;
        if (state_.compare_exchange_strong(none, State::Written)) {
            text.copy(text_, std::size(text_) - 1);
            state_ = State::Kept;
        }
        return Get().value_or(text);
    }

private:
    enum class State { None, Written, Kept };
    std::atomic<State> state_ = State::None;
    char16_t text_[2048] = {};
};

// Where the registry has the product's values. The product's library says it once for the whole process, unless it
// refuses. Nothing if it can't be asked yet.
std::optional<std::u16string> FindRegistryKey() {
    static constinit KeptText kept;
    if (const auto known = kept.Get()) return known;
    const std::optional<ProductInformation> product = LoadProductInformation();
    if (!product) return {};
    return kept.Keep(product->texts[ProductInformation::registryKey].data());
}

std::uint32_t FindConnectionTimeLimit(const std::u16string& registryKey) {
    const bool patient = !GetEnvironmentValue(registryKey, "SkipRemoteConnectionCheckMask").empty() ||
                         !GetEnvironmentValue(registryKey, "AutotestFacadeAssembly").empty();
    return patient ? 120000 : usualTimeLimit;
}

}  // namespace

std::uint32_t DefaultConnectionTimeLimit() try {
    // A peer can make thousands of records that need it. So an answer holds as long as the registry file is the same.
    struct alignas(8) Answer {       // aligned, or else clang would need another library for the atomic
        std::uint32_t registry = 0;  // the state of the file
        std::uint32_t limit = 0;
    };
    static constinit std::atomic<Answer> last;

    // The file system's clock ticks every few milliseconds: within a tick, a file can change twice at the same time.
    constexpr std::chrono::milliseconds doubtful(100);
    const std::optional<std::uint32_t> registry = GetFileState(RegistryFile(), doubtful);
    const Answer known = last;
    if (registry == known.registry && known.limit != 0) return known.limit;
    const std::optional<std::u16string> key = FindRegistryKey();
    const std::uint32_t found = FindConnectionTimeLimit(key.value_or(defaultTexts[ProductInformation::registryKey]));
    if (key && registry) last = {*registry, found};
    return found;
} catch (const yva::CheckResultFailedException&) {
    return usualTimeLimit;  // the product's library refuses now, but perhaps not the next time
} catch (const std::system_error&) {
    return usualTimeLimit;  // a file can't be read now, but perhaps the next time
}

}  // namespace platform::product_info
