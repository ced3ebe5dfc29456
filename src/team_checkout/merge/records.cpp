/*
 * Groups database rows into records, such as a document with its links and files, and tells how a
 * record differs from an earlier set of its rows. PLACES drives both directions: record_of leads
 * from one row to its record, rows_of from a record to its rows. The two row sets that rows_of
 * gathers before and after go to compare_records, which finds the main row in each and tests for
 * deleted, issued, changed and extended in that order. TABLES answers the questions about joining
 * and naming through rule_of and name_of. All shared state is in these constant tables.
 */
#include "team_checkout/merge/records.h"

#include "foundation/json_access.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/document/same_contents.h"
#include "team_checkout/merge/differences.h"

#include <algorithm>
#include <cctype>

namespace orvedo::team_checkout {

namespace {

using enum Place::Role;

// Order matters: record_of and source_of take the first line that fits. Main and part lines
// therefore stand before the mentions of the same table, and the target of a link before its
// source, which makes the target its owner. A line has either a fixed kind or a column that tells
// it. Mentions never make a row part of a record; they only show where an id has to follow a
// rename.
constexpr Place PLACES[] = {
    {"snapshots", main, "", "doc_type", "doc_id"},
    {"offers", main, "OFFER", "", "offer_id"},
    {"order_confirmations", main, "OC", "", "oc_id"},
    {"incoming_documents", main, RECEIPT, "", "id"},
    {"suppliers", main, COMPANY, "", "id"},
    {"customers", main, CUSTOMER, "", "customer_number"},
    {"vendors", main, VENDOR, "", "vendor_number"},
    {"deleted_suppliers", part, COMPANY, "", "id"},
    {"document_links", part, "", "target_doc_type", "target_doc_id"},
    {"document_links", part, "", "source_doc_type", "source_doc_id"},
    {"document_attachments", part, "", "owner_doc_type", "owner_doc_id"},
    {"document_allowances", part, "", "doc_type", "doc_id"},
    {"document_charges", part, "", "doc_type", "doc_id"},
    {"einvoice_additions", part, INVOICE, "", "document_number"},
    {"incoming_document_events", part, RECEIPT, "", "incoming_id"},
    {"bank_tx_links", part, "", "target_type", "target_id"},
    {"dunning_cases", part, INVOICE, "", "invoice_id"},
    {"dunning_events", part, INVOICE, "", "invoice_id"},
    {"series_templates", part, "", "source_doc_type", "source_doc_id"},

    {"snapshots", mention, "", "doc_type", "document_number"},
    {"snapshots", mention, INVOICE, "", "preceding_number"},
    {"snapshots", mention, CUSTOMER, "", "customer_number"},
    {"offers", mention, CUSTOMER, "", "customer_number"},
    {"order_confirmations", mention, CUSTOMER, "", "customer_number"},
    {"order_confirmations", mention, "OFFER", "", "source_offer_id"},
    {"document_links", mention, "", "target_doc_type", "target_doc_number"},
    {"document_links", mention, "", "source_doc_type", "source_doc_number"},
    {"series_templates", mention, "", "source_doc_type", "source_doc_number"},
    {"series_runs", mention, "", "created_doc_type", "created_doc_id"},
    {"datev_export_items", mention, INVOICE, "", "doc_id"},
    {"datev_export_items", mention, INVOICE, "", "invoice_number"},
    {"incoming_documents", mention, VENDOR, "", "vendor_number"},
    {"audit_events", mention, "", "entity", "entity_id"},
    {"change_journal", mention, "", "domain", "entity_id"},
};

// Read in both directions. kind_named translates every name on the left, while names_of goes back
// from the kind and takes only those that begin with a capital.
constexpr std::pair<std::string_view, std::string_view> OTHER_NAMES[] = {
    {"OUTGOING_INVOICE", INVOICE},
    {"INCOMING", RECEIPT},
    {"invoice", INVOICE},
    {"snapshots", INVOICE},
    {"customer", CUSTOMER},
    {"customers", CUSTOMER},
    {"vendor", VENDOR},
    {"vendors", VENDOR},
    {"payment_link", "bank_transactions"},
    {"series_template", "series_templates"},
};

using enum TableRule::Both;
using enum TableRule::Beside;

// What a line leaves out keeps the default of TableRule: ask, comes_along and no flags. A line
// without a noun, as for artifacts, makes name_of fall back to the name of the table.
const TableRule TABLES[] = {
    {.table = "artifacts", .both = file, .beside = stays},
    {.table = "audit_events", .is_trace = true},
    {.table = "bank_import_runs", .both = theirs},
    {.table = "bank_profiles", .noun = "Bankkonto", .names = {"profile_name"}},
    {.table = "bank_transactions",
        .noun = "Bankbuchung",
        .names = {"counterparty_name", "purpose", "booking_date"},
        .both = theirs},
    {.table = "bank_tx_links", .both = theirs, .beside = stays, .is_addition = true, .needs_parent = true},
    {.table = "change_journal", .is_trace = true},
    {.table = "customers",
        .noun = "Kunde",
        .names = {"customer_number", "name"},
        .counted = {"former_numbers", "former_names", "former_addresses"}},
    {.table = "deleted_suppliers", .tells_deletion = true},
    {.table = "document_attachments", .beside = copied, .is_addition = true},
    {.table = "document_links", .both = ours, .beside = copied, .is_addition = true, .has_two_owners = true},
    {.table = "dunning_cases",
        .both = ours,
        .beside = stays,
        .counted = {"stage", "last_generated_at", "next_due_at"}},
    {.table = "dunning_events", .beside = stays, .is_addition = true},
    {.table = "incoming_document_events", .is_addition = true},
    {.table = "incoming_documents", .noun = "Eingangsbeleg", .names = {"invoice_number", "source_filename"}},
    {.table = "offers", .noun = "Angebot", .names = {"offer_id"}},
    {.table = "order_confirmations", .noun = "Auftragsbestätigung", .names = {"oc_id"}},
    {.table = "series_runs", .beside = stays, .ends_with_document = true},
    {.table = "series_templates",
        .noun = "Serie",
        .names = {"template_label", "source_doc_number", "source_doc_id"},
        .beside = stays,
        .counted = {"runs_done", "next_due_date"},
        .ends_with_document = true},
    {.table = "settings", .noun = "Einstellung", .names = {"key"}},
    {.table = "snapshots", .noun = "Dokument", .names = {"doc_id"}},
    {.table = "suppliers", .noun = "Firmenprofil", .names = {"name"}, .counted = {"former_names"}},
    {.table = "vendors", .noun = "Lieferant", .names = {"vendor_number", "name"}},
};

// As rows of documents and payments call the kind.
std::vector<std::string_view> names_of(std::string_view kind)
{
    // INVOICE gives INVOICE and OUTGOING_INVOICE; "invoice" and "snapshots" are left out, so
    // rows_of does not search for them. The first view points into the caller's string, which must
    // outlive the result.
    std::vector<std::string_view> names{kind};
    for (const auto& [name, known] : OTHER_NAMES)
        if (known == kind && std::isupper(static_cast<unsigned char>(name.front())))
            names.push_back(name);
    return names;
}

// Files hang on a version of their document, or on the received document itself.
std::optional<Record> owner_of_artifact(TableRows& db, const Json& row)
{
    // The column holds a version for documents written here, but the id itself for a received one.
    // So the three document tables are asked first, and the row found there still has to be turned
    // into its record; for a received document the value already is the record's id. Null comes
    // back when no table knows it.
    const auto& version = get(row, "snapshot_id");
    for (const char* table : {"snapshots", "offers", "order_confirmations"})
        if (const auto document = db.find(table, {{"snapshot_id", version}}); !document.is_null())
            return record_of(db, table, document);
    return db.find("incoming_documents", {{"id", version}}).is_null()
        ? std::nullopt
        : std::optional(Record{RECEIPT, as_text(version)});
}

// Checking a received e-invoice notes the verdict and its page each time. A link ends with the document at
// its other end, and a run that failed has made nothing.
bool adds_nothing(const RecordRow& part)
{
    // The event type is read for this one table only; elsewhere it stays empty and matches neither
    // verdict.
    const auto event = part.table == "incoming_document_events" ? text_at(part.row, "event_type") : "";
    return event == "validated" || event == "updated" || get(part.row, "is_active") == 0
        || (part.table == "series_runs" && text_at(part.row, "status") == "failed");
}

// Looks only at what is there now, so a part that has vanished does not count. A part that was
// edited does, because no earlier row of its table says the same as it any more.
bool has_new_parts(const std::vector<RecordRow>& before, const std::vector<RecordRow>& now)
{
    // The main row is left out of the search, since compare_records has compared it before it
    // calls this.
    const Json core = main_row(now);
    return std::ranges::any_of(now, [&](const RecordRow& part) {
        return part.row != core && !adds_nothing(part)
            && std::ranges::none_of(before, [&](const RecordRow& known) {
                   return known.table == part.table && !says_other(part.table, known.row, part.row);
               });
    });
}

// main_row answers the row without its table, so the table is found again by comparing contents.
// Empty when the record has no main row.
std::string main_table(const std::vector<RecordRow>& rows)
{
    const Json core = main_row(rows);
    for (const auto& [table, row] : rows)
        if (row == core)
            return table;
    return {};
}

}

std::span<const Place> places()
{
    return PLACES;
}

bool is_main_table(std::string_view table)
{
    return std::ranges::any_of(
        PLACES, [&](const Place& place) { return place.role == main && place.table == table; });
}

// A row with target_type "OUTGOING_INVOICE" and target_id "RE-7" gives the record INVOICE, RE-7.
// Without an id or a kind the row names nothing, as with a payment that is linked to no document.
std::optional<Record> record_at(const Place& place, const Json& row)
{
    const auto id = text_at(row, place.id_column);
    const auto kind
        = place.kind.empty() ? kind_named(text_at(row, place.kind_column)) : std::string(place.kind);
    return id.empty() || kind.empty() ? std::nullopt : std::optional(Record{kind, id});
}

// A name that is not listed passes through as it is, so kinds such as OFFER need no line. Upper
// and lower case count as different.
std::string kind_named(std::string_view name)
{
    for (const auto& [other, known] : OTHER_NAMES)
        if (name == other)
            return std::string(known);
    return std::string(name);
}

// Files and series runs do not name their document themselves. They are resolved through the
// version or the series they hang on, and the row found there is then treated like any other.
std::optional<Record> record_of(TableRows& db, std::string_view table, const Json& row)
{
    if (table == "artifacts")
        return owner_of_artifact(db, row);
    if (table == "series_runs") {
        const auto series = db.find("series_templates", {{"id", get(row, "series_id")}});
        return series.is_null() ? std::nullopt : record_of(db, "series_templates", series);
    }
    // The first line for the table decides. Where that is a mention, as for audit_events, the row
    // belongs to no record and is a thing of its own.
    const auto* place = std::ranges::find(PLACES, table, &Place::table);
    return place == std::end(PLACES) || place->role == mention ? std::nullopt : record_at(*place, row);
}

std::optional<Record> source_of(std::string_view table, const Json& row)
{
    // The first line with this column is the one of document_links, so other tables answer null,
    // series_templates included.
    const auto* place = std::ranges::find(PLACES, "source_doc_id", &Place::id_column);
    return table == place->table ? record_at(*place, row) : std::nullopt;
}

std::vector<RecordRow> rows_of(TableRows& db, const Record& record)
{
    std::vector<RecordRow> rows;
    const auto add = [&](std::string_view table, const Json& key) {
        for (Json& row : db.find_all(table, key))
            rows.push_back({std::string(table), std::move(row)});
    };
    // Lines of another fixed kind are skipped, and so are tables that this database does not have.
    // Because document_links has a part line for either end, a document gets the links that begin
    // at it as well as those that lead to it.
    for (const auto& [table, role, kind, kind_column, id_column] : PLACES) {
        if (role == mention || (!kind.empty() && kind != record.kind)
            || !database::table_exists(db.db(), table))
            continue;
        // A table of one kind is asked by id alone. Otherwise there is one query for each
        // spelling: for invoice RE-7, snapshots is searched with doc_type INVOICE and then with
        // OUTGOING_INVOICE.
        if (!kind.empty())
            add(table, {{id_column, record.id}});
        else
            for (const auto name : names_of(record.kind))
                add(table, {{kind_column, name}, {id_column, record.id}});
    }
    // Runs know only their series, so they can be fetched only once the templates are in the list.
    // The loop goes by index and a count taken beforehand, because add appends to the same vector
    // and may move its rows.
    for (size_t i = 0, count = rows.size(); i < count; ++i)
        if (rows[i].table == "series_templates")
            add("series_runs", {{"series_id", Json(get(rows[i].row, "id"))}});
    // Files come last, for the main row must be known to tell its version. Only files of that
    // current version are fetched, not those of earlier ones.
    const Json core = main_row(rows);
    if (const auto version = record.kind == RECEIPT ? record.id : text_at(core, "snapshot_id");
        !version.empty())
        add("artifacts", {{"snapshot_id", version}});
    return rows;
}

// A row flagged as deleted does not count. A deleted offer thus has rows but no main row, and
// compare_records reports it as deleted. deleted_suppliers is only a part, so it does not bring a
// company back either.
Json main_row(const std::vector<RecordRow>& rows)
{
    for (const auto& [table, row] : rows)
        if (is_main_table(table) && !flag_at(row, "deleted"))
            return row;
    return nullptr;
}

State compare_records(const std::vector<RecordRow>& before, const std::vector<RecordRow>& now)
{
    const Json former = main_row(before);
    const Json core = main_row(now);
    // Deleted needs a former main row. What was missing on both occasions is the same.
    if (core.is_null())
        return former.is_null() ? State::same : State::deleted;
    // Tested before the contents: a draft that was edited and then sent is issued, not changed. A
    // record without a former main row also lands here, even a customer, so two new records under
    // one number meet as issued on both sides.
    if (former.is_null() || (is_issued(core) && !is_issued(former)))
        return State::issued;
    if (says_other(main_table(now), former, core))
        return State::changed;
    return has_new_parts(before, now) ? State::extended : State::same;
}

// A customer has no document and is never issued. A document whose text cannot be parsed still
// counts by its status, because document_in answers an empty object for it and not null. An empty
// status counts as not issued.
bool is_issued(const Json& main_row)
{
    const auto status = trimmed_at(main_row, "status");
    return !document_in(main_row).is_null() && !status.empty()
        && sales::normalize_status(status) != sales::DocumentStatus::DRAFT;
}

bool says_other(std::string_view table, const Json& before, const Json& now)
{
    // Whoever saves a document again without a change makes a new version. All columns but these repeat what
    // it says.
    if (const Json document = document_in(now); !document.is_null())
        return text_at(before, "status") != text_at(now, "status")
            || flag_at(before, "deleted") != flag_at(now, "deleted")
            || !sales::same_contents(document_in(before), document);
    // Only columns that both rows have are compared, so a column that just one of them has makes
    // no difference. Incidental ones are passed over.
    return std::ranges::any_of(before.items(), [&](const auto& column) {
        return now.contains(column.key()) && !is_incidental(table, column.key())
            && column.value() != now[column.key()];
    });
}

// The first of the two columns that is present decides, even when its text is unusable. Null means
// that the row has neither, and says_other then compares column by column.
Json document_in(const Json& row)
{
    for (const char* column : {"payload_json", "snapshot_json"})
        if (row.contains(column))
            return parse_json(text_at(row, column)).value_or(Json::object());
    return nullptr;
}

bool is_party(const Record& record)
{
    return record.kind == CUSTOMER || record.kind == VENDOR;
}

// Tables without a line share one default rule. Both it and the lines are static, so the reference
// stays valid.
const TableRule& rule_of(std::string_view table)
{
    static const TableRule OTHERS;
    const auto* rule = std::ranges::find(TABLES, table, &TableRule::table);
    return rule == std::end(TABLES) ? OTHERS : *rule;
}

// A doc_type in the row goes before the noun, since snapshots hold documents of several types. For
// a customer with number K-50 the first filled column gives "Kunde K-50".
std::string name_of(std::string_view table, const Json& row)
{
    const auto& rule = rule_of(table);
    if (!rule.noun)
        return "Datensatz in " + std::string(table);
    return (row.contains("doc_type") ? sales::get_doc_type_label(text_at(row, "doc_type")) : rule.noun) + " "
        + first_text(row, rule.names);
}

// Expects a record with a main row, for both the table and the name are taken from it.
std::string name_of(const std::vector<RecordRow>& record)
{
    return name_of(main_table(record), main_row(record));
}

}
