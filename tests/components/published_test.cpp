#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <set>
#include <sstream>

#include "host/field_walker.h"
#include "idl/layout.h"
#include "idl/program.h"
#include "idl/values.h"
#include "tests/support/module.h"

// Hosts rely on every definition as it was when it was published. components/published.txt has a line for each of them,
// with a fingerprint of all that hosts can see of it in the built module.
namespace {

using namespace yva::remoting;
namespace flags = yva::flags;

// What hosts see of a definition, as a text. It walks through a record to add the values that this starts with.
class Description : public host::FieldWalker<Description, const std::uint8_t> {
public:
    using FieldWalker::FieldWalker;

    std::string text() const { return text_.str(); }
    void Add(const std::string& word) { text_ << word << ' '; }
    template <class... Numbers>
    requires(std::is_arithmetic_v<Numbers>&&...) void Add(Numbers... numbers) { ((text_ << +numbers << ' '), ...); }
    // Adds all that an entry says, except its name and place.
    void AddEntry(const yva::FieldEntry& entry) {
        Add(entry.kind, entry.flags, entry.size);
        if (!entry.reference) return;
        const bool hasType = entry.flags == flags::Optional || entry.flags >= flags::Inline;
        hasType ? AddType(entry.reference) : AddHelper(entry.reference);
    }

    void Bytes(const std::uint8_t* bytes, std::size_t size) {
        // Some records start with the current time.
        constexpr std::uint64_t hour = 36'000'000'000;
        std::uint64_t time = 0;
        if (size == sizeof(time)) std::memcpy(&time, bytes, size);
        if (yva::CurrentTime().ticks - time < hour) return Add("now");
        for (std::size_t i = 0; i < size; ++i) Add(bytes[i]);
    }
    template <class Unit>
    void Text(const std::uint8_t* value, Unit) {
        const auto& text = host::At<yva::types::basic_string_t<Unit>>(value);
        Bytes(reinterpret_cast<const std::uint8_t*>(text.data()), (text.size() + 1) * sizeof(Unit));
    }
    void Optional(const std::uint8_t* value, const yva::FieldEntry& entry, const yva::TypeReference& reference) {
        const bool isPresent = value[reference.size] != 0;
        Add(isPresent);
        if (isPresent) OptionalValue(value, entry, reference);
    }
    void Sequence(const std::uint8_t* container, const yva::FieldEntry& entry, const yva::SerVectorHelper& helper) {
        std::uint32_t count = 0;
        helper.GetSize(container, &count);
        Add(count);
        for (std::uint32_t i = 0; i < count; ++i) {
            void* element = nullptr;
            helper.GetElement(const_cast<std::uint8_t*>(container), i, &element);
            Element(static_cast<const std::uint8_t*>(element), entry, nullptr);
        }
    }
    void Variant(const std::uint8_t* value) { Add(host::At<yva::VariantValue>(value).code()); }
    // No record starts with anything in these.
    void Any(const std::uint8_t*, std::uint32_t) {}
    void Reference(const std::uint8_t*, std::uint32_t) {}
    void ByteRange(const std::uint8_t*) {}

private:
    void AddType(const void* reference) {
        const auto& type = *static_cast<const yva::TypeReference*>(reference);
        Add(type.kind, type.flags, type.size, type.slot && *type.slot ? (*type.slot)->id : 0,
            type.operations != nullptr);
        if (type.inner) type.flags == flags::RecordRange ? AddHelper(type.inner) : AddType(type.inner);
    }
    void AddHelper(const void* reference) {
        const auto& helper = *static_cast<const yva::SerVectorHelper*>(reference);
        std::uint32_t size = 0;
        const yva::TypeDescriptor* type = nullptr;
        helper.GetElementSize(&size);
        helper.GetElementDescriptor(&type);
        Add(size, type ? type->id : 0);
    }

    std::ostringstream text_;
};

class PublishedTest : public testing::Test {
protected:
    PublishedTest() {
        for (const auto* type : test::AllTypes(host_)) types_.emplace(type->id, type);
        for (const auto* interface : test::AllInterfaces(host_)) interfaces_.emplace(interface->iid, interface);
        idl::Faults faults;
        const idl::Program program(COMPONENTS, faults);
        for (const auto& file : program.files()) {
            for (const idl::Record& record : file->records) {
                if (!record.idOnly) Add(record.id, record.at, record.cppName(), Describe(record));
            }
            for (const idl::PolicyType& type : file->policyTypes) {
                Description text(provider_);
                AddTypes(type.id, text);
                Add(type.id, type.at, "policy<" + idl::CppName(type.value) + ">", text.text());
            }
            for (const idl::Interface& interface : file->interfaces) {
                if (!interface.idOnly) Add(interface.id, interface.at, interface.cppName(), Describe(interface));
            }
        }
        // The other host also has tables of the tests.
        const host::Host host({yvaGetObjectFactory, yvaCanUnloadModule});
        for (const host::Component& component : host.components()) {
            for (const auto& registry : component.registries) {
                auto& rows = tables_[Hex(registry.classId)];
                for (const auto* type : registry.types) rows.push_back(Hex(type->id));
            }
            for (const auto& factory : component.factories) {
                auto& rows = tables_[Hex(factory.classId)];
                for (const std::uint32_t iid : factory.iids) rows.push_back(Hex(iid));
            }
        }
        for (const auto& [id, definition] : definitions_) tables_["unlisted"].push_back(id);
    }

    struct Definition {
        std::string place, name, fingerprint;
    };
    std::map<std::string, Definition> definitions_;  // by id
    // The ids in each table, by its class id. The last one has all definitions, as if they were in no table.
    std::map<std::string, std::vector<std::string>> tables_;

private:
    static std::string Hex(std::uint64_t number, int digits = 8) {
        char text[20];
        std::snprintf(text, sizeof(text), "0x%0*llx", digits, static_cast<unsigned long long>(number));
        return text;
    }

    void Add(std::uint32_t id, const idl::Position& at, const std::string& name, const std::string& description) {
        std::uint64_t fingerprint = 0xcbf29ce484222325;
        for (const char c : description) fingerprint = (fingerprint ^ static_cast<std::uint8_t>(c)) * 0x100000001b3;
        definitions_.emplace(Hex(id), Definition{at.file + ":" + std::to_string(at.line), name, Hex(fingerprint, 16)});
    }

    std::string Describe(const idl::Record& record) {
        Description text(provider_);
        const bool isDescribed = AddTypes(record.id, text) && !record.undescribed;
        const std::vector<std::uint32_t> offsets = layout_.Offsets(record);
        for (std::size_t i = 0; i < offsets.size(); ++i) {
            const idl::Field& field = record.fields[i];
            const std::string value = field.value ? idl::Expression(field.type, *field.value) : "";
            if (value.ends_with("()")) text.Add(value);  // found out when the record is made
            // Hosts know all other members only by their place.
            if (isDescribed && std::ranges::count(record.rows, i) != 0) continue;
            text.Add(idl::CppName(field.type));
            text.Add(value);
            text.Add(offsets[i], layout_.Of(field.type)->size);
        }
        return text.text();
    }

    // Adds the types with this id, of which there can be two. Returns whether there is any.
    bool AddTypes(std::uint32_t id, Description& text) {
        const auto [first, last] = types_.equal_range(id);
        for (auto each = first; each != last; ++each) {
            const yva::TypeDescriptor& type = *each->second;
            const auto record = yva::any_struct_t::Create(type, nullptr, &host_.allocator);
            text.Add(type.name);
            text.Add(type.size);
            // Whether hosts can move it. A record that is moved to itself stays as it is.
            text.Add(type.operations->Move(record.object(), record.object()));
            for (const yva::FieldEntry* entry = type.fields; entry->flags != flags::End; ++entry) {
                text.Add(entry->name ? entry->name : "");
                text.Add(entry->offset);
                text.AddEntry(*entry);
            }
            text.Record(static_cast<const std::uint8_t*>(record.object()), &type);
        }
        return first != last;
    }

    std::string Describe(const idl::Interface& interface) {
        Description text(provider_);
        const std::span<const MethodRow> rows = interfaces_.at(interface.id)->methods;
        for (const MethodRow& method : rows) {
            text.Add("method");
            if (!method.signature) continue;
            const Signature& signature = *method.signature;
            text.Add(method.staticAttributes, static_cast<int>(method.controller));
            for (const auto& argument : std::span(signature.arguments, signature.count)) text.Add(argument.id);
            for (const yva::TypeDescriptor* list :
                 {signature.sentRequest, signature.sentReply, signature.servedRequest, signature.servedReply}) {
                for (const auto* entry = list->fields; entry->flags != flags::End; ++entry) text.AddEntry(*entry);
            }
        }
        // The tables neither say how C++ passes an argument, nor which of two methods with the same arguments is which.
        const MethodRow* row = rows.data() + rows.size() - interface.methods.size();
        for (const idl::Method& method : interface.methods) {
            const bool isUnique = std::ranges::count(rows, row++->signature, &MethodRow::signature) == 1;
            text.Add(isUnique || !method.hasName() ? "method" : method.name);
            for (const idl::Argument& argument : method.arguments) {
                const bool isValue = argument.copied || idl::GoesByValue(argument.type);
                text.Add(argument.type.suffix ? std::string(1, argument.type.suffix) : isValue ? "value" : "reference");
            }
        }
        return text.text();
    }

    host::Host host_{test::module};
    yva::IMetaInfoProvider& provider_ = *host_.services(true).provider;
    std::multimap<std::uint64_t, const yva::TypeDescriptor*> types_;
    std::map<std::uint32_t, const ProxyStubTableRow*> interfaces_;
    idl::Layout layout_;
};

TEST_F(PublishedTest, DefinitionsAreAsHostsKnowThem) {
    std::ifstream published(COMPONENTS "/published.txt");
    std::set<std::string> changes;
    std::map<std::string, std::size_t> known;  // how many rows of a table hosts have listed so far
    std::set<std::string> lines;
    for (std::string line; std::getline(published, line);) {
        lines.insert(line);
        std::istringstream words(line);
        std::string table, id, fingerprint, name;
        words >> table >> id >> fingerprint >> name;
        const auto definition = definitions_.find(id);
        if (definition == definitions_.end()) {
            changes.insert(name + ", " + id + ", is gone");
            continue;
        }
        const std::string place = definition->second.place + ": " + name;
        if (definition->second.fingerprint != fingerprint) changes.insert(place + ", or something in it, has changed");
        // New rows may stand between those that hosts know, because a registry can list a namespace.
        const auto& rows = tables_[table];
        std::size_t& next = known[table];
        auto row = std::find(rows.begin() + next, rows.end(), id);
        if (row == rows.end()) {
            changes.insert(place + " has left its place in table " + table);
            row = std::find(rows.begin(), rows.begin() + next, id);
            if (row == rows.begin() + next) continue;
        }
        next = row - rows.begin() + 1;
    }
    ASSERT_GT(lines.size(), 2000u) << "components/published.txt has lost lines";
    if (!changes.empty()) {
        std::string list;
        for (const std::string& change : changes) list += "  " + change + "\n";
        FAIL()
            << "Hosts that exist rely on these definitions as they were:\n"
            << list
            << "Restore them, and make a definition of its own for what is new. If nearly all have changed, look for a "
               "changed rule in serialization/ or remote/.\nOnly if no host can notice the change, or every host that "
               "knows a definition is replaced, too, delete its lines from components/published.txt and run ./publish.";
    }

    if (const char* list = std::getenv("PUBLISH")) {
        std::ofstream stream(list);
        std::set<std::string> written;
        for (const auto& [table, rows] : tables_) {
            for (const std::string& id : rows) {
                if (!written.insert(id).second && table == "unlisted") continue;
                const std::string line =
                    table + " " + id + " " + definitions_[id].fingerprint + " " + definitions_[id].name;
                stream << line << "\n";
                if (!lines.contains(line)) std::cout << "New to hosts: " << definitions_[id].name << "\n";
            }
        }
    }
}

}  // namespace
