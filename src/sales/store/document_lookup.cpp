/*
 * Answers questions about stored documents: what one says, whether a number is taken, which ids
 * begin with a prefix, and what a duplicate or template of one looks like. The flag use_db_ picks
 * the source: the database with the JSON copies behind it, or the copies alone. Public methods
 * normalize the type first; find_in_database and stored_id expect it normalized.
 * get_document_snapshot and load_dunning log an exception and return nothing, so their callers
 * cannot tell a failed read from a missing document, while the searches for ids and numbers let
 * exceptions through. duplicate_document is the one method here that writes.
 */
#include "sales/document/document_facts.h"
#include "sales/store/sales_repository.h"

#include "finance/bank/dunned_invoice.h"
#include "foundation/event_log.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/normalized.h"
#include "sales/document/snapshot_model.h"
#include "sales/rules/draft.h"
#include "sales/store/document_copies.h"
#include "sales/store/document_table.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace orvedo::sales {

namespace {

const Logger LOG("sales_repository");

std::string random_id(std::string_view prefix)
{
    // The first eight characters of the UUID, so the prefix "DUP-" gives an id of twelve
    // characters.
    return std::string(prefix) + random_uuid().substr(0, 8);
}

}

// Asks three places in turn: the table of the type, the older snapshots table, and the copy on
// disk. A row whose snapshot is null does not end the search; it goes on to the copy.
std::optional<Json> SalesRepository::find_in_database(
    const std::string& type, const std::string& doc_id) const
{
    auto db = connect(database::Access::read);
    const auto id = find_document_id(db, type, doc_id);
    if (!id.empty())
        if (auto document = read_document(db, type, id); document && !document->snapshot.is_null())
            return std::move(document->snapshot);
    // Older versions kept offers and order confirmations beside the invoices.
    if (id.empty() && !is_document_known(db, type, doc_id))
        if (auto older = parse_document(as_text(database::query_value(
                db, "SELECT payload_json FROM snapshots WHERE doc_type = ? AND doc_id = ?", {type, doc_id}))))
            return older;
    // A deleted document must not come back from its copy.
    if (!files_.can_stand_in() || (id.empty() && is_document_known(db, type, doc_id)))
        return std::nullopt;
    // A row that could not be read is looked up under its stored id, not under the one the caller
    // typed.
    return files_.read(type, id.empty() ? doc_id : id);
}

std::optional<Json> SalesRepository::get_document_snapshot(
    const std::string& doc_type, const std::string& doc_id) const
{
    if (doc_id.empty())
        return std::nullopt;
    try {
        const auto type = normalize_doc_type(doc_type);
        if (use_db_)
            return find_in_database(type, doc_id);
        return files_.can_stand_in() ? files_.find(type, doc_id) : std::nullopt;
    } catch (const std::exception& error) {
        LOG.error("{} {} nicht geladen: {}", doc_type, short_document_id(doc_id), error.what());
        return std::nullopt;
    }
}

std::optional<Json> SalesRepository::load_document(
    const std::string& doc_type, const std::string& doc_id) const
{
    // A dunning letter is not stored as a document of its own: it is built from its event and the
    // invoice it belongs to.
    return normalize_doc_type(doc_type) == "DUNNING" ? load_dunning(doc_id)
                                                     : get_document_snapshot(doc_type, doc_id);
}

// Takes the snapshot of the dunned invoice and replaces number, date, type and snapshot id; the
// rest still reads as in the invoice. Nothing comes back without the database, the event or the
// invoice.
std::optional<Json> SalesRepository::load_dunning(const std::string& dunning_id) const
{
    if (!use_db_)
        return std::nullopt;
    try {
        auto db = connect(database::Access::read);
        const auto event = database::query_row(
            db, "SELECT invoice_id, stage, created_at FROM dunning_events WHERE id = ?", {dunning_id});
        if (event.is_null())
            return std::nullopt;
        auto snapshot = get_document_snapshot(
            DocumentType::INVOICE, finance::dunned_invoice(db, text_at(event, "invoice_id")));
        if (!snapshot)
            return std::nullopt;
        Json& doc = ensure_object(*snapshot, "doc");
        // Reads the invoice's number from the same field that it then overwrites: stage 2 for
        // number 4711 becomes "Mahnung Stufe 2 (zu 4711)".
        doc["document_number"] = fmt::format(
            "Mahnung Stufe {} (zu {})", text_at(event, "stage"), text_at(doc, "document_number"));
        // Keeps the day of a timestamp: "2026-01-31 08:15:00" becomes "2026-01-31".
        doc["document_date"] = text_at(event, "created_at").substr(0, 10);
        (*snapshot)["doc_type"] = "DUNNING";
        // An id of its own, so that a search by snapshot id does not take the letter for the
        // invoice's version.
        ensure_object(*snapshot, "meta")["snapshot_id"] = "dunning_" + dunning_id;
        return snapshot;
    } catch (const std::exception& error) {
        LOG.error("Mahnung {} nicht geladen: {}", dunning_id, error.what());
        return std::nullopt;
    }
}

bool SalesRepository::document_exists(const std::string& doc_type, const std::string& doc_id) const
{
    const auto type = normalize_doc_type(doc_type);
    if (!stored_id(type, doc_id).empty())
        return true;
    // Without the database stored_id has already asked the copies, so nothing is left to search.
    if (doc_id.empty() || !use_db_)
        return false;
    auto db = connect(database::Access::read);
    return find_issued_elsewhere(db, files_, type, doc_id).has_value();
}

// Returns the document behind a number. An issued one that the table does not have goes before the
// stored row, which may be a mere draft of it.
std::optional<Json> SalesRepository::find_number_holder(
    const std::string& doc_type, const std::string& number) const
{
    const auto type = normalize_doc_type(doc_type);
    if (use_db_) {
        auto db = connect(database::Access::read);
        if (auto issued = find_issued_elsewhere(db, files_, type, number))
            return issued;
    }
    const auto id = stored_id(type, number);
    // Can be empty although the number is taken, when the stored document cannot be loaded.
    // Whether a number is taken is answered by document_exists.
    return id.empty() ? std::nullopt : load_document(type, id);
}

// An empty string means not found.
std::string SalesRepository::stored_id(const std::string& type, const std::string& doc_id) const
{
    if (doc_id.empty())
        return {};
    if (!use_db_)
        return files_.exists(type, doc_id) ? doc_id : std::string();
    auto db = connect(database::Access::read);
    return find_document_id(db, type, doc_id);
}

// Tries what next_number yields until one is free. The callback has to move on by itself, since it
// is not told which number was refused. Nothing comes back when it yields an empty text or after
// 50 taken numbers.
std::optional<std::string> SalesRepository::first_free_number(
    const std::string& doc_type, const std::function<std::string()>& next_number) const
{
    const auto type = normalize_doc_type(doc_type);
    std::optional<SQLite::Database> db;
    if (use_db_)
        db.emplace(connect(database::Access::read));
    // Until the user has decided what becomes of them, drafts keep their copies, too.
    const bool all_copies_count = !db || (files_.can_stand_in() && find_released_copies());
    const auto is_free = [&](const std::string& number) {
        // When not all copies count, those that matter are left to find_issued_elsewhere below.
        if (all_copies_count && files_.exists(type, number))
            return false;
        return !db
            || (find_document_id(*db, type, number).empty()
                && !find_issued_elsewhere(*db, files_, type, number));
    };
    for (int attempt = 0; attempt < 50; ++attempt) {
        auto number = next_number();
        if (number.empty())
            break;
        // The mark goes on before the check, so the number is tested in the form in which it is
        // returned.
        if (binding_.checkout_journal)
            number += CHECKOUT_MARK;
        if (is_free(number))
            return number;
    }
    return std::nullopt;
}

// Gathers ids from the rows, from issued copies without a row, and from the left-out invoices. The
// list is neither sorted nor cleared of duplicates: an id stored both with and without the
// checkout mark appears twice.
std::vector<std::string> SalesRepository::ids_with_prefix(
    const std::string& doc_type, const std::string& prefix) const
{
    const auto type = normalize_doc_type(doc_type);
    std::vector<std::string> ids;
    if (use_db_) {
        auto db = connect(database::Access::read);
        ids = document_ids_with_prefix(db, type, prefix);
        // The copies are listed by file name, so the ids are sanitized before comparing. Otherwise
        // an id with a character that sanitizing changes would be added a second time.
        std::set<std::string> known;
        for (const auto& id : ids)
            known.insert(sanitize_doc_id(id));
        for (const auto& name : files_.names(type, prefix))
            if (!known.contains(name))
                if (const auto issued = find_issued_copy(db, files_, type, name))
                    ids.push_back(snapshot_primary_id(*issued));
        if (type == DocumentType::INVOICE)
            std::ranges::copy_if(left_out_invoices(db), std::back_inserter(ids),
                [&](const std::string& id) { return id.starts_with(prefix); });
    } else {
        // The id is taken from the document itself, as the file name may differ from it; hence the
        // copies are read in full.
        for (const Json& document : files_.read_all(type))
            if (auto id = snapshot_primary_id(document); id.starts_with(prefix))
                ids.push_back(std::move(id));
    }
    // Takes off what first_free_number has put on, so that callers see plain numbers.
    for (auto& id : ids)
        if (id.ends_with(CHECKOUT_MARK))
            id.resize(id.size() - CHECKOUT_MARK.size());
    return ids;
}

// Looks among the invoices, but judges by the type and status that the snapshot itself gives. A
// document that is missing or cannot be read may not be edited.
bool SalesRepository::can_edit_document(const std::string& doc_id) const
{
    const auto snapshot = get_document_snapshot(DocumentType::INVOICE, doc_id);
    return snapshot && can_edit(document_type(*snapshot), document_status(*snapshot));
}

// An answer for the moment: remove_stored asks again, with the status stored at the time of
// deletion.
bool SalesRepository::can_delete_document(const std::string& doc_id) const
{
    const auto snapshot = get_document_snapshot(DocumentType::INVOICE, doc_id);
    return snapshot && can_delete(document_type(*snapshot), document_status(*snapshot));
}

std::optional<std::string> SalesRepository::duplicate_document(const std::string& doc_id)
{
    const auto source = get_document_snapshot(DocumentType::INVOICE, doc_id);
    if (!source) {
        LOG.error("duplicate_document: Quell-Snapshot {} nicht gefunden", short_document_id(doc_id));
        return std::nullopt;
    }
    try {
        const auto id = random_id("DUP-");
        auto copy = *source;
        begin_draft(copy);
        set_document_number(copy, id);
        // The id comes from the receipt, since the save decides under which one the document is
        // stored.
        return save_document_snapshot(copy, {{}, ""}).doc_id;
    } catch (const std::exception& error) {
        LOG.error("duplicate_document fehlgeschlagen: {}", error.what());
        return std::nullopt;
    }
}

// Works on a copy and stores nothing; the given snapshot stays as it is.
Json SalesRepository::build_template_from_snapshot(const Json& snapshot)
{
    auto copy = snapshot;
    begin_draft(copy);
    // A changed offer or order is the same business; the customer's next invoice is another one.
    const auto thread = first_text(snapshot, {"doc.thread_id", "thread_id"});
    // An offer in thread T gives a template in thread T; an invoice gives one with whatever
    // begin_draft leaves there.
    if (document_type(snapshot) != DocumentType::INVOICE && !thread.empty())
        set_path(copy, "doc.thread_id", thread);
    set_path(copy, "meta.workflow_link_context.is_copy", true); // until somebody else gets it
    return copy;
}

}
