/*
 * Rewrites rows of the working copy so that the ids in them fit the team database. New ids are
 * entered by add, number or give_free_number; of answers from these first and otherwise traces the
 * row through the basis to the team's. applied_to sends key columns, references, stored documents,
 * details and notes through of, and find_there uses the result to fetch the team's row. An id must
 * be entered before rows that refer to it are rewritten, because of answers with what is known at
 * that moment. Numbers once found or counted are remembered as long as the object lives.
 */
#include "team_checkout/merge/renames.h"

#include "database/rows.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "sales/document/document_identity.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

// Members of documents and of the audit trail's details that name a record.
struct Member {
    std::string_view name;
    std::string_view kind; // empty: told by another member
    std::string_view kind_member = {};
};
// follow_in_json looks for these names in every object at any depth; other members keep their
// value. Where the kind is empty, it is read from the member named third, in the same object. The
// number of the document itself is not among them, follow_in_document sets that.
constexpr Member MEMBERS[] = {
    {"customer_number", CUSTOMER},
    {"customer_id", CUSTOMER},
    {"customer_no", CUSTOMER},
    {"vendor_number", VENDOR},
    {"preceding_number", INVOICE},
    {"invoice_reference", INVOICE},
    {"source_invoice_id", INVOICE},
    {"offer_number", "OFFER"},
    {"source_offer_id", "OFFER"},
    {"reference_offer_id", "OFFER"},
    {"source_offer_doc_id", "OFFER"},
    {"source_offer_doc_number", "OFFER"},
    {"source_oc_id", "OC"},
    {"reference_oc_id", "OC"},
    {"source_oc_doc_id", "OC"},
    {"source_doc_id", "", "source_doc_type"},
    {"source_doc_number", "", "source_doc_type"},
    {"target_id", "", "target_type"},
    {"tx_id", "bank_transactions"},
    {"bank_transaction_id", "bank_transactions"},
    {"link_id", "bank_tx_links"},
    {"run_id", "series_runs"},
};

// "Upload: scan.pdf (Bank-TX 5)"
constexpr std::string_view PAYMENT_IN_NOTE = "Bank-TX ";

}

void Renames::add(const Record& record, const std::string& new_id)
{
    new_ids_[record] = new_id;
}

// Gives triples such as ["INVOICE", "RE-7", "RE-7-2"], which add_all reads in the same order.
// Numbers that were merely looked up are left out, for they can be found again.
Json Renames::all() const
{
    auto list = Json::array();
    for (const auto& [record, new_id] : new_ids_)
        list.push_back({record.kind, record.id, new_id});
    return list;
}

void Renames::add_all(const Json& renames)
{
    for (const Json& each : renames)
        add({each.at(0), each.at(1)}, each.at(2));
}

std::string Renames::of(const Record& record)
{
    // An entered id goes before one that was looked up, so a record can be given another number
    // than the one found there.
    const auto found = new_ids_.find(record);
    return found == new_ids_.end() ? number_there(record) : found->second;
}

// Rows that are new here have none there yet.
std::string Renames::number_there(const Record& row)
{
    // Only tables with a numbered id column differ between the databases. Other kinds keep their
    // id unless one was entered.
    const auto& info = team_.info(row.kind);
    if (info.id_column.empty())
        return row.id;
    const auto known = numbers_there_.find(row);
    if (known != numbers_there_.end())
        return known->second;
    Json former = basis_.find(row.kind, {{info.id_column, row.id}});
    if (former.is_null())
        return row.id;
    // The row found in the basis still refers to its parents by their old numbers. These are
    // translated first, since find_same compares it with rows that carry the team's. The call goes
    // back through of and so climbs from parent to parent.
    for (const auto& [column, parent] : info.parents)
        if (const auto number = text_at(former, column); !number.empty())
            former[column] = of({parent, number});
    // GONE is remembered too, so a row the team has deleted is searched for only once.
    const auto same = find_same(team_, row.kind, former);
    return numbers_there_[row] = same ? text_at(same.row, info.id_column) : GONE;
}

Match Renames::find_there(const std::string& table, const Json& row)
{
    const auto& id_column = team_.info(table).id_column;
    auto key = Json::object();
    key[id_column] = of({table, text_at(row, id_column)});
    auto stored = team_.find(table, key);
    return {std::move(key), std::move(stored)};
}

Match Renames::find_there(const RowChange& change)
{
    if (!team_.info(change.table).id_column.empty())
        return find_there(change.table, change.key);
    // Without a numbered id the whole key identifies the row. It is translated beside the rest of
    // the row, because a target_id in it means nothing without its target_type.
    auto key = applied_to(change, change.key);
    auto stored = team_.find(change.table, key);
    return {std::move(key), std::move(stored)};
}

std::string Renames::give_free_number(const Record& record)
{
    // RE-7 becomes RE-7-2, or RE-7-3 if either database has any row for that. A deleted offer
    // still occupies its number, and so does a link left behind, since rows_of returns them as
    // well.
    for (int i = 2;; ++i) {
        const Record other{record.kind, fmt::format("{}-{}", record.id, i)};
        if (rows_of(team_, other).empty() && rows_of(copy_, other).empty()) {
            add(record, other.id);
            return other.id;
        }
    }
}

void Renames::number(const std::string& table, const Json& new_row)
{
    const auto& id_column = team_.info(table).id_column;
    if (id_column.empty())
        return;
    const Json& id = get(new_row, id_column);
    // A free number is entered as well, unchanged, so that of answers it without a search. If 12
    // is taken and the highest numbers are 15 there and 18 here, the row becomes 19.
    const bool is_taken = !team_.find(table, {{id_column, id}}).is_null();
    add({table, as_text(id)}, is_taken ? std::to_string(next_number(table)) : as_text(id));
}

// Beyond those of both databases, so that no row of either is taken for another.
long long Renames::next_number(const std::string& table)
{
    // The databases are asked once for each table, then the count goes on in memory. Two new rows
    // get 19 and 20 even if neither is written yet. An empty table starts at 1.
    const auto [known, is_new] = last_numbers_.try_emplace(table, 0);
    if (is_new)
        for (auto* db : {&team_, &copy_})
            known->second = std::max(known->second,
                database::query_value(db->db(),
                    fmt::format("SELECT coalesce(max({}), 0) FROM {}",
                        database::quoted(db->info(table).id_column), database::quoted(table)))
                    .get<long long>());
    return ++known->second;
}

bool Renames::follow(Json& value, std::string_view kind)
{
    const auto id = as_text(value);
    const auto new_id = id.empty() ? id : of({std::string(kind), id});
    if (new_id == id)
        return false;
    // Keeps the type of the value: the integer 5 becomes the integer 19, the text "5" the text
    // "19". An integer whose new id is no number turns into text.
    const auto number = value.is_number_integer() ? parse_integer(new_id) : std::nullopt;
    value = number ? Json(*number) : Json(new_id);
    return true;
}

bool Renames::follow_in_json(Json& record)
{
    // The results are gathered with |=, which does not stop at the first change, so every member
    // and every part is followed.
    bool changed = false;
    if (record.is_object())
        for (const auto& [name, kind, kind_member] : MEMBERS)
            if (const auto member = record.find(name); member != record.end())
                changed |= follow(
                    *member, kind.empty() ? kind_named(text_at(record, kind_member)) : std::string(kind));
    if (record.is_structured())
        for (Json& part : record)
            changed |= part.is_structured() && follow_in_json(part);
    return changed;
}

// A document has its number in many places.
bool Renames::follow_in_document(Json& document, std::string_view table, const Json& row)
{
    bool changed = follow_in_json(document);
    // The row must be the one before any rewriting, for its old id is what the new one is found
    // by. A table that stores documents needs a line in PLACES, as the result of the search is
    // used directly.
    const auto own = record_at(*std::ranges::find(places(), table, &Place::table), row);
    if (own && of(*own) != own->id) {
        document["doc_id"] = of(*own);
        ensure_object(document, "doc")["document_number"] = of(*own);
        set_path_if_empty(document, "meta.snapshot_id", get(row, "snapshot_id")); // else it gets another one
        sales::write_identity(document, own->kind);
        changed = true;
    }
    return changed;
}

std::string Renames::followed_in_note(const std::string& note)
{
    // With 5 renamed to 19, "Upload: scan.pdf (Bank-TX 5)" ends in "(Bank-TX 19)". Only the first
    // mention is followed. When the digits reach the end of the note, the search finds nothing and
    // the length is taken instead.
    const auto start = note.find(PAYMENT_IN_NOTE);
    if (start == note.npos)
        return note;
    const auto begin = start + PAYMENT_IN_NOTE.size();
    const auto end = std::min(note.find_first_not_of("0123456789", begin), note.size());
    return note.substr(0, begin) + of({"bank_transactions", note.substr(begin, end - begin)})
        + note.substr(end);
}

Json Renames::applied_to(const RowChange& change, const Json& columns)
{
    // The columns are laid over the full row, the whole is translated, and only the columns asked
    // for are taken out again. What else changed in the row on the way is dropped.
    Json whole = change.row;
    whole.update(columns);
    whole = applied_to(change.table, whole);
    auto part = Json::object();
    for (const auto& [column, value] : columns.items())
        part[column] = whole[column];
    return part;
}

Json Renames::applied_to(std::string_view table, Json row)
{
    const auto& info = team_.info(table);
    // Kept because the steps below overwrite ids one after the other, while records must be
    // recognised by their old ones.
    const Json former = row;
    if (row.contains(info.id_column))
        follow(row[info.id_column], table);
    for (const auto& [column, parent] : info.parents)
        if (row.contains(column))
            follow(row[column], parent);
    for (const auto& place : places())
        if (place.table == table && row.contains(place.id_column))
            if (const auto record = record_at(place, former); record && of(*record) != record->id) {
                // The column may have been translated above as an id or a parent. Starting again
                // from the old value prevents a second step: with 5 to 7 and 7 to 9, a 5 must
                // become 7 and not 9.
                row[std::string(place.id_column)] = former[std::string(place.id_column)];
                follow(row[std::string(place.id_column)], record->kind);
            }
    // The text is written anew only if something in it was renamed; otherwise it stays exactly as
    // it was stored.
    for (const std::string column : {"payload_json", "snapshot_json"})
        if (auto document = parse_json(text_at(row, column));
            document && document->is_object() && follow_in_document(*document, table, former)) {
            row[column] = to_compact_json(*document);
            if (row.contains("deducted"))
                row["deducted"] = nullptr; // lists read the document then
        }
    for (const std::string column : {"details_json", "meta_json"})
        if (auto details = parse_json(text_at(row, column)); details && follow_in_json(*details))
            row[column] = to_compact_json(*details);
    if (table == "incoming_documents" && row.contains("note") && row["note"].is_string())
        row["note"] = followed_in_note(row["note"]);
    return row;
}

}
