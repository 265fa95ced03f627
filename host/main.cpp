// Loads the module as any host does, and shows what it offers: the
// components with their class ids, and a call through a connection.
#include <dlfcn.h>

#include <cstdio>
#include <exception>
#include <stdexcept>
#include <string>

#include "components/performance_tools/performance_tools.h"
#include "host/connection.h"

namespace {

using yva::result_t;

host::Module Load(const char* path) {
    // RTLD_NOW binds all symbols here, so a library with a missing symbol fails at this line and
    // not in a later call. The handle isn't closed, so the code behind the exports stays loaded
    // until the process ends.
    void* library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
    if (!library) throw std::runtime_error(dlerror());
    const host::Module module = host::FindExports(library);
    // FindExports leaves an export null if the library lacks it. Objects are made through the
    // first one, and main calls the second after the host is gone.
    if (!module.getObjectFactory || !module.canUnload) throw std::runtime_error(std::string(path) + " is no module");
    return module;
}

void ListComponents(const host::Host& host) {
    // Both totals add up rows, so a type that two registries list counts twice.
    std::size_t types = 0, interfaces = 0;
    for (const host::Component& component : host.components()) {
        std::printf("%s\n", component.name.c_str());
        for (const auto& registry : component.registries) {
            std::printf("    %08x  registry of %zu types\n", registry.classId, registry.types.size());
            types += registry.types.size();
        }
        for (const auto& factory : component.factories) {
            std::printf("    %08x  proxies and stubs of %zu interfaces\n", factory.classId, factory.iids.size());
            interfaces += factory.iids.size();
        }
    }
    std::printf("%zu components, %zu types, %zu interfaces\n", host.components().size(), types, interfaces);
}

// An object to call: it resolves every link to the same program.
class ShellLinkResolver final : public host::Service<performance_tools::IShellLinkResolver> {
public:
    result_t ResolveShellLink(const yva::string16_t& path, performance_tools::ShellLinkInfo& info) override {
        // Fails before info is touched, so the caller's struct keeps what it had.
        if (path.empty()) return yva::result::InvalidArgument;
        info.path = yva::string16_t(u"C:\\Tools\\viewer.exe");
        return yva::result::Ok;
    }
};

void ShowBytes(const char* what, const yva::rope_v1::Node& rope) {
    struct Printer final : yva::rope_v1::IChunkVisitor {
        void Visit(const std::uint8_t* begin, const std::uint8_t* end, std::uint32_t) override {
            for (; begin != end; ++begin) std::printf(" %02x", *begin);
        }
    } printer;
    std::printf("    %s:", what);
    rope.Accept(printer);
    std::printf("\n");
}

// The order of the locals matters. They end in reverse, so the proxy lets go first, then the
// connection, and the resolver that both lead to goes last.
void MakeCalls(host::Host& host) {
    ShellLinkResolver resolver;
    host::Connection connection(host);
    // The watcher is set before a call is made, so it sees the first one too.
    connection.client.Watch(
        [](std::uint32_t methodId, const yva::rope_v1::Node& request, const yva::rope_v1::Node& reply) {
            std::printf("    method %u\n", methodId);
            ShowBytes("request", request);
            ShowBytes("reply  ", reply);
        });
    const auto proxy = connection.Connect<performance_tools::IShellLinkResolver>(&resolver);
    for (const char16_t* path : {u"a.lnk", u""}) {
        std::printf("\nIShellLinkResolver::ResolveShellLink\n");
        performance_tools::ShellLinkInfo info;
        const yva::result_t code = proxy->ResolveShellLink(yva::string16_t(path), info);
        const std::string_view text = yva::ResultCodeText(code);
        // A string_view need not end in a zero, so its length is passed as the precision, which
        // printf takes as an int.
        std::printf("    result %08x, %.*s\n", static_cast<unsigned>(code), static_cast<int>(text.size()), text.data());
    }
}

}  // namespace

int main(int count, char** words) try {
    if (count != 2) throw std::runtime_error("usage: metainfo_host MODULE");
    const host::Module module = Load(words[1]);
    {
        // The host holds pointers to the module's factories. It ends with this block, so they are
        // released before canUnload is asked.
        host::Host host(module);
        ListComponents(host);
        MakeCalls(host);
    }
    if (module.canUnload() != yva::result::Ok) throw std::runtime_error("the module is still in use");
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
