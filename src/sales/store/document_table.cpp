/*
 * Reads, finds, lists, writes and removes documents by type, whichever table holds them. A type is
 * turned into a Place, from whose SQL fragments and leading values the read queries here are
 * built; ids and prefixes are bound, not pasted in. These queries see living rows alone, while
 * writing, removing and the check for known ids branch on the type and hand offers and order
 * confirmations to the offer store.
 */
#include "sales/store/document_table.h"

#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/normalized.h"
#include "sales/store/offer_store.h"
#include "sales/store/snapshot_store.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// Ends the half-open ranges below: U+10FFFF in UTF-8 sorts behind what an ordinary id has after
// the prefix, so "RE" up to "RE" plus this takes in "RE" and "RE-1", but not "RF".
constexpr const char* LAST_CODE_POINT = "\xF4\x8F\xBF\xBF";

struct Place {
    std::string_view key;
    std::string_view payload;
    // Holds its WHERE already, so a query goes on with AND.
    std::string live; // the table and the condition for its living rows of the type
    std::string version; // the condition for a version id
    database::Values values; // for `live`
};

Place place_of(const std::string& type)
{
    // json_extract raises an error on malformed JSON. The CASE yields NULL for a damaged row,
    // which equals nothing, so one such row does not make the whole search fail.
    constexpr const char* VERSION_IN_PAYLOAD = "CASE WHEN json_valid(snapshot_json)"
                                               " THEN json_extract(snapshot_json, '$.meta.snapshot_id')"
                                               " END = ?";
    if (type == "OFFER")
        return {"offer_id", "snapshot_json", "offers WHERE deleted = 0", VERSION_IN_PAYLOAD, {}};
    if (type == "OC")
        return {"oc_id", "snapshot_json", "order_confirmations WHERE deleted = 0", VERSION_IN_PAYLOAD, {}};
    return {"doc_id", "payload_json", "snapshots WHERE doc_type = ?", "snapshot_id = ?", {type}};
}

database::Values with(database::Values values, std::initializer_list<std::string> more)
{
    // The values of `live` go first because its placeholder stands first in the SQL; the other way
    // round, the type would be compared with the id.
    values.insert(values.end(), more.begin(), more.end());
    return values;
}

std::string id_where(SQLite::Database& db, const Place& place, const std::string& condition,
    std::initializer_list<std::string> values)
{
    const auto id
        = database::query_value(db, fmt::format("SELECT {} FROM {} AND {}", place.key, place.live, condition),
            with(place.values, values));
    return id.is_string() ? id.get<std::string>() : std::string();
}

// A "_" may stand for any letter that files cannot have; points and blanks at the end are lost.
std::string pattern_of(const std::string& safe_form)
{
    std::string pattern;
    for (const char letter : safe_form) {
        // An opening bracket would begin a character class in GLOB, so it is put into one: "A_1[b"
        // becomes "A?1[[]b*".
        if (letter == '[')
            pattern += "[[]";
        else
            pattern += letter == '_' ? '?' : letter;
    }
    return pattern + "*";
}

// Walks the part of the key's index that begins with `prefix`.
std::string id_with_safe_form(SQLite::Database& db, const Place& place, const std::string& prefix,
    const std::string& pattern, const std::string& safe_form)
{
    SQLite::Statement ids(db,
        fmt::format("SELECT {0} FROM {1} AND {0} >= ? AND {0} < ? AND {0} GLOB ?", place.key, place.live));
    database::bind_values(ids, with(place.values, {prefix, prefix + LAST_CODE_POINT, pattern}));
    // GLOB only narrows the choice, since "?" also takes letters that do not turn into "_". The
    // comparison of the safe forms decides.
    while (ids.executeStep())
        if (std::string id = ids.getColumn(0); sanitize_doc_id(id) == safe_form)
            return id;
    return {};
}

}

std::optional<StoredDocument> read_document(
    SQLite::Database& db, const std::string& type, const std::string& id)
{
    const auto place = place_of(type);
    SQLite::Statement row(
        db, fmt::format("SELECT status, {} FROM {} AND {} = ?", place.payload, place.live, place.key));
    database::bind_values(row, with(place.values, {id}));
    if (!row.executeStep())
        return std::nullopt;
    StoredDocument document{id, row.getColumn(0), {}, row.getColumn(1)};
    // A readable snapshot overrules the status column. Its status must be read before it is moved
    // away.
    if (auto snapshot = parse_document(document.payload)) {
        document.status = document_status(*snapshot);
        document.snapshot = std::move(*snapshot);
    }
    return document;
}

std::string find_document_id(SQLite::Database& db, const std::string& type, const std::string& requested)
{
    const auto place = place_of(type);
    // Goes from the strictest match to the loosest: an equal id wins over a version id, and both
    // over a mere likeness.
    if (auto id = id_where(db, place, std::string(place.key) + " = ?", {requested}); !id.empty())
        return id;
    if (auto id = id_where(db, place, place.version, {requested}); !id.empty())
        return id;
    const auto safe_form = sanitize_doc_id(requested);
    // With an empty form the search below would run over the ids from the very start and accept
    // one that is itself reduced to nothing.
    if (safe_form.empty())
        return {};
    // Up to its first "_" the safe form reads like the id, but for points at the start.
    const auto prefix = safe_form.substr(0, safe_form.find('_'));
    const auto id = id_with_safe_form(db, place, prefix, pattern_of(safe_form), safe_form);
    // Ids with points at the start lie outside the first range and do not line up with the
    // pattern, so here the safe form alone is compared.
    return id.empty() ? id_with_safe_form(db, place, ".", "*", safe_form) : id;
}

std::vector<std::string> document_ids_with_prefix(
    SQLite::Database& db, const std::string& type, const std::string& prefix)
{
    const auto place = place_of(type);
    SQLite::Statement ids(
        db, fmt::format("SELECT {0} FROM {1} AND {0} >= ? AND {0} < ?", place.key, place.live));
    database::bind_values(ids, with(place.values, {prefix, prefix + LAST_CODE_POINT}));
    std::vector<std::string> result;
    // An empty prefix yields the living ids of the type. The query asks for no order.
    while (ids.executeStep())
        result.emplace_back(ids.getColumn(0).getString());
    return result;
}

bool is_document_known(SQLite::Database& db, const std::string& type, const std::string& id)
{
    if (type == "OFFER" || type == "OC")
        return is_offer_known(db, type, id);
    return !id_where(db, place_of(type), "doc_id = ?", {id}).empty();
}

void write_document(
    SQLite::Database& db, const std::string& type, const std::string& id, const Json& snapshot)
{
    if (type == "OFFER" || type == "OC")
        write_offer_row(db, type, id, snapshot);
    else
        write_snapshot_row(db, type, id, snapshot);
}

bool remove_document(SQLite::Database& db, const std::string& type, const std::string& id)
{
    if (type == "OFFER" || type == "OC")
        return mark_offer_deleted(db, type, id);
    // Here the row itself goes, and the count of deleted rows tells whether there was one.
    return database::execute(db, "DELETE FROM snapshots WHERE doc_type = ? AND doc_id = ?", {type, id}) > 0;
}

}
