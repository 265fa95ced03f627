/*
 * Replaces a table row that names a namespace by rows for the records in it and for the policy
 * values that their fields need. ReplaceAreas tests each row with AreaOf and lets AddArea expand
 * the areas; other rows are kept as they are. Records and policy values are gathered in two lists,
 * which are joined at the end.
 */
#include "idl/areas.h"

#include <set>

namespace idl {
namespace {

// The full name of the namespace that a row names; empty if it names none.
std::string AreaOf(const Program& program, const Table::Row& row) {
    if (!row.type.arguments.empty()) return {};
    const std::string area = row.space + "::" + row.type.name;
    // A definition with this full name goes before a namespace of the same name.
    if (program.Find(area)) return {};
    for (const auto& file : program.files()) {
        for (const Record& record : file->records) {
            if (record.space == area) return area;
        }
    }
    return {};
}

void AddArea(const Program& program, const std::string& area, const Position& at, std::vector<Table::Row>& records,
             std::vector<Table::Row>& policies) {
    std::set<const Symbol*> known;
    for (const auto& file : program.files()) {
        for (const Record& record : file->records) {
            if (record.space != area || record.unlisted || record.undescribed) continue;
            records.push_back({area, {.at = at, .name = record.name, .symbol = program.Find(record.cppName())}});
            for (const std::size_t row : record.rows) {
                const Type& type = record.fields[row].type;
                if (!type.symbol) continue;
                const bool isPolicy = type.symbol->kind == Symbol::Policy;
                // A field of type policy<T> needs the policy value of T, just like a field of type
                // T.
                const Type& value = isPolicy ? type.arguments[0] : type;
                if (value.symbol->kind == Symbol::Any) continue;
                const Symbol* policy = program.FindPolicy(value);
                if (!policy) Refuse(value, "has no policy value, and this area lists it");
                // Hosts expect a row for every policy value of a list of any records.
                const bool always =
                    isPolicy && !value.arguments.empty() && value.arguments[0].symbol->kind == Symbol::Any;
                // The insert stands first so that it happens in either case. A policy value gets
                // one row per area, but a policy of a list of any records gets one for each such
                // field.
                if (!known.insert(policy).second && !always) continue;
                policies.push_back({area, {.at = at, .name = "policy", .arguments = {value}, .symbol = policy}});
            }
        }
    }
}

}  // namespace

bool IsArea(const Program& program, const Table::Row& row) {
    return !AreaOf(program, row).empty();
}

void ReplaceAreas(const Program& program, Table& table, Faults& faults) {
    std::vector<Table::Row> records, policies;
    for (const Table::Row& row : table.rows) {
        const std::string area = AreaOf(program, row);
        if (!area.empty()) {
            // A fault ends the expansion of this area only; the rows after it are still looked at.
            faults.Collect([&] { AddArea(program, area, row.type.at, records, policies); });
        } else {
            const bool isPolicy = row.type.symbol && row.type.symbol->kind == Symbol::Policy;
            (isPolicy ? policies : records).push_back(row);
        }
    }
    records.insert(records.end(), policies.begin(), policies.end());
    table.rows = std::move(records);
}

}  // namespace idl
