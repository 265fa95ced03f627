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

// Hosts rely on every definition as it was when it was published. components/published.txt has a line for each of them:
// its table, its id, a fingerprint of all that hosts can see of it in the built module, and its name. An interface is
// followed by the names in it, each with its place. Something without a name can still get one.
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
                if (record.idOnly) continue;
                // Nothing may have led to the record when it was published, so that hosts only knew its members.
                Definition& definition = Add(record, record.at, record.cppName(), Describe(record, true));
                definition.fingerprints.push_back(Fingerprint(Describe(record, false)));
            }
            for (const idl::PolicyType& type : file->policyTypes) {
                Description text(provider_);
                AddTypes(type.id, text);
                Add(type, type.at, "policy<" + idl::CppName(type.value) + ">", text.text());
            }
            for (const idl::Interface& interface : file->interfaces) {
                if (interface.idOnly) continue;
                Definition& definition = Add(interface, interface.at, interface.cppName(), Describe(interface));
                definition.names = Names(interface);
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
        std::string place, name;
        std::vector<std::string> fingerprints;     // hosts can know any of them; the first says most
        std::map<std::string, std::string> names;  // of what is in it, by their places

        // A name that is gone may have been replaced by another one.
        bool HasMoved(const std::string& name, const std::string& place) const {
            const auto here = names.find(place);
            if (here != names.end() && here->second == name) return false;
            return std::ranges::count(names, name, &decltype(names)::value_type::second) != 0;
        }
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

    static std::string Fingerprint(const std::string& description) {
        std::uint64_t hash = 0xcbf29ce484222325;
        for (const char c : description) hash = (hash ^ static_cast<std::uint8_t>(c)) * 0x100000001b3;
        return Hex(hash, 16);
    }
    template <class Defined>
    Definition& Add(const Defined& defined, const idl::Position& at, const std::string& name,
                    const std::string& description) {
        const std::string place = at.file + ":" + std::to_string(at.line);
        return definitions_.emplace(Hex(defined.id), Definition{place, name, {Fingerprint(description)}, {}})
            .first->second;
    }

    std::string Describe(const idl::Record& record, bool withDescriptor) {
        Description text(provider_);
        const bool isDescribed = withDescriptor && AddTypes(record.id, text) && !record.undescribed;
        if (!isDescribed && record.base) text.Add(idl::CppName(*record.base));
        const std::vector<std::uint32_t> offsets = layout_.Offsets(record);
        for (std::size_t i = 0; i < offsets.size(); ++i) {
            const idl::Field& field = record.fields[i];
            const std::string value = field.value ? idl::Expression(field.type, *field.value) : "";
            if (value.ends_with("()")) text.Add(value);  // found out when the record is made
            const bool hasEntry = !record.undescribed && std::ranges::count(record.rows, i) != 0;
            if (isDescribed && hasEntry) continue;
            // Hosts know a member without an entry only by its place.
            if (hasEntry) text.Add(field.name);
            text.Add(idl::CppName(field.type));
            text.Add(value);
            text.Add(offsets[i], layout_.Of(field.type)->size);
        }
        if (!isDescribed) std::ranges::for_each(record.rows, [&](std::size_t row) { text.Add(row); });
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
        // The tables don't say how C++ passes an argument, and nothing at all about a call that is written by hand.
        const MethodRow* row = rows.data() + rows.size() - interface.methods.size();
        for (const idl::Method& method : interface.methods) {
            text.Add("method");
            const bool isHandmade = !row++->signature;
            for (const idl::Argument& argument : method.arguments) {
                const bool isValue = argument.copied || idl::GoesByValue(argument.type);
                text.Add(argument.type.suffix ? std::string(1, argument.type.suffix) : isValue ? "value" : "reference");
                if (isHandmade) text.Add(idl::CppName(argument.type) + " " + std::to_string(argument.direction));
            }
        }
        return text.text();
    }

    // The names of methods by their positions, and those of the enumerations that they take.
    std::map<std::string, std::string> Names(const idl::Interface& interface) {
        std::map<std::string, std::string> names;
        std::size_t position = interfaces_.at(interface.id)->methods.size() - interface.methods.size();
        for (const idl::Method& method : interface.methods) {
            const std::string place = std::to_string(position++);
            if (method.hasName()) names[place] = method.name;
            for (std::size_t i = 0; i < method.arguments.size(); ++i) {
                const idl::Symbol& type = *method.arguments[i].type.symbol;
                const bool isEnumeration = type.kind == idl::Symbol::Number && type.file;
                if (isEnumeration) names[place + "." + std::to_string(i)] = type.cppName;
            }
        }
        return names;
    }

    host::Host host_{test::module};
    yva::IMetaInfoProvider& provider_ = *host_.services(true).provider;
    std::multimap<std::uint64_t, const yva::TypeDescriptor*> types_;
    std::map<std::uint32_t, const ProxyStubTableRow*> interfaces_;
    idl::Layout layout_;
};

TEST_F(PublishedTest, DefinitionsAreAsHostsKnowThem) {
    std::ifstream published(COMPONENTS "/published.txt");
    std::set<std::string> lines, seen, changes;
    struct Place {
        std::size_t next = 0;  // row
        std::string last;      // name
        bool isLost = false;
    };
    std::map<std::string, Place> places;  // in each table, where the list is now
    for (std::string line; std::getline(published, line);) {
        lines.insert(line);
        std::istringstream words(line);
        std::string table, id, fingerprint, name;
        words >> table >> id >> fingerprint >> name;
        const auto found = definitions_.find(id);
        if (found == definitions_.end()) {
            changes.insert(name + ", " + id + ", is gone");
            continue;
        }
        const Definition& definition = found->second;
        const auto report = [&](const std::string& change) { changes.insert(definition.place + ": " + name + change); };
        if (std::ranges::count(definition.fingerprints, fingerprint) == 0) {
            report(", or something in it, has changed");
        }
        for (std::string place, known; words >> place >> known;) {
            if (definition.HasMoved(known, place)) report(" has moved " + known + ", which was at " + place);
        }

        // Two branches that change a definition leave two lines for it.
        if (table == "unlisted" || !seen.insert(table + id).second) continue;
        // New rows may stand between those that hosts know, because a registry can list a namespace.
        const auto& rows = tables_[table];
        Place& at = places[table];
        if (at.isLost) continue;
        const auto row = std::find(rows.begin() + at.next, rows.end(), id);
        at.isLost = row == rows.end();
        if (at.isLost) report(" is no longer in table " + table + (at.last.empty() ? "" : " after " + at.last));
        at.next = row - rows.begin() + 1;
        at.last = name;
    }
    const char* list = std::getenv("PUBLISH");
    if (!list) {
        ASSERT_GT(lines.size(), 2000u) << "components/published.txt has lost lines. Restore them, or run ./publish if "
                                          "you have deleted them on purpose.";
    }
    if (!changes.empty()) {
        std::string text;
        for (const std::string& change : changes) text += "  " + change + "\n";
        FAIL()
            << "Hosts that exist rely on these definitions as they were:\n"
            << text
            << "Restore them, and make a definition of its own for what is new. If nearly all have changed, look for a "
               "changed rule in serialization/ or remote/.\nOnly if no host can notice the change, or every host that "
               "knows a definition is replaced, too, delete its lines from components/published.txt and run ./publish. "
               "If a table has another order, delete all lines of the table.";
    }

    if (list) {
        std::ofstream stream(list);
        std::set<std::string> written;
        for (const auto& [table, rows] : tables_) {
            for (const std::string& id : rows) {
                if (!written.insert(id).second && table == "unlisted") continue;
                const Definition& definition = definitions_[id];
                std::string line = table + " " + id + " " + definition.fingerprints[0] + " " + definition.name;
                for (const auto& [place, name] : definition.names) line += " " + place + " " + name;
                stream << line << "\n";
                if (!lines.contains(line)) std::cout << "Added to the list: " << definition.name << "\n";
            }
        }
        ASSERT_TRUE(stream.flush()) << list << " can't be written";
    }
}

}  // namespace
