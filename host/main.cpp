// Loads the module as any host does, and shows what it offers:
//   metainfo_host MODULE          the components with their class ids, and a call over a connection
//   metainfo_host MODULE TYPE     one type with its fields, by name or by type id
#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <stdexcept>
#include <string>

#include "components/performance_tools/performance_tools.h"
#include "host/connection.h"
#include "host/field_walker.h"

namespace {

using yva::result_t;

host::Module Load(const char* path) {
    void* library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
    if (!library) throw std::runtime_error(dlerror());
    host::Module module{
        reinterpret_cast<decltype(host::Module::getObjectFactory)>(dlsym(library, "yvaGetObjectFactory")),
        reinterpret_cast<decltype(host::Module::canUnload)>(dlsym(library, "yvaCanUnloadModule"))};
    if (!module.getObjectFactory || !module.canUnload) throw std::runtime_error(std::string(path) + " is no module");
    return module;
}

void ListComponents(const host::Host& host) {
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

bool ShowType(const host::Host& host, const std::string& wanted) {
    const std::uint32_t serid = static_cast<std::uint32_t>(std::strtoul(wanted.c_str(), nullptr, 16));
    bool found = false;
    for (const host::Component& component : host.components()) {
        for (const auto& registry : component.registries) {
            for (const yva::TypeDescriptor* type : registry.types) {
                if (wanted != type->name && serid != type->id) continue;
                found = true;
                std::printf("%s, %s: type id %08x, %u bytes\n", type->name, component.name.c_str(),
                            static_cast<unsigned>(type->id), static_cast<unsigned>(type->size));
                std::printf("    %6s %6s %8s %8s  field\n", "offset", "size", "kind", "flags");
                for (auto* field = type->fields; field->flags != yva::flags::End; ++field) {
                    std::printf("    %6u %6u %8x %8x  %s\n", field->offset, field->size, field->kind, field->flags,
                                field->name ? field->name : "(base)");
                }
            }
        }
    }
    return found;
}

// An object to call: it resolves every link to the same program.
class ShellLinkResolver final : public host::Service<performance_tools::IShellLinkResolver> {
public:
    result_t ResolveShellLink(const yva::string16_t& path, performance_tools::ShellLinkInfo& info) override {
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

void MakeCalls(host::Host& host) {
    ShellLinkResolver resolver;
    host::Connection connection(host);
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
        std::printf("    result %08x, %.*s\n", static_cast<unsigned>(code), static_cast<int>(text.size()), text.data());
    }
}

}  // namespace

int main(int count, char** words) try {
    if (count < 2 || count > 3) throw std::runtime_error("usage: metainfo_host MODULE [TYPE]");
    const host::Module module = Load(words[1]);
    {
        host::Host host(module);
        if (count == 3) {
            if (!ShowType(host, words[2])) throw std::runtime_error(std::string("no type ") + words[2]);
        } else {
            ListComponents(host);
            MakeCalls(host);
        }
    }
    if (module.canUnload() != yva::result::Ok) throw std::runtime_error("the module is still in use");
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
