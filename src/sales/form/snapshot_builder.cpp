/*
 * Builds the complete document snapshot from the form and reports a failure as text.
 * build_snapshot_from_ui wraps build, where the data goes from collect_ui_data through SalesLogic
 * into one Json that the helpers then change in place. Their order is fixed: totals are renewed
 * first, then metadata, number, language and defaults are filled in, and then status, dates and
 * attachments are made consistent before keys_.enforce runs. Steps that fill gaps leave existing
 * values alone, while the unifying steps overwrite them.
 */
#include "sales/form/snapshot_builder.h"

#include "database/failure_text.h"
#include "foundation/event_log.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/debug_log.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/logo_resolver.h"
#include "sales/form/ui_data.h"
#include "sales/rules/snapshot_check.h"

#include <fmt/format.h>
#include <unordered_set>

namespace orvedo::sales {

namespace {

const Logger LOG("snapshot_service");

using Paths = std::initializer_list<const char*>;

// A value that is already there wins. Members that must follow the current build, such as
// meta.updated_at, are assigned directly instead.
void set_if_unset(Json& record, const char* key, const Json& value)
{
    if (is_unset(get(record, key)))
        record[key] = value;
}

// For support: the stages of a build as files. They hold the whole document.
void dump_for_support(const char* name, const Json& record)
{
    // Needs exactly "1"; a value such as "true" does not switch the dumps on.
    if (platform::environment("ORVEDO_SNAPSHOT_DEBUG_DUMPS") != "1")
        return;
    // A failed write ends in a warning. Thrown further, it would reach build_snapshot_from_ui and
    // fail the whole build over a support file.
    try {
        write_json_file(get_logs_root() / "snapshot" / name, record);
    } catch (const std::exception& error) {
        LOG.warning("{} nicht geschrieben: {}", name, error.what());
    }
}

// For support: how the totals came about, line by line.
void trace_amounts(const Json& snapshot)
{
    if (!is_switched_on("ORVEDO_DEBUG_AMOUNTS"))
        return;
    // As with the dumps, a failed trace must not fail the build.
    try {
        auto& log = get_debug_logger("amounts_calculation");
        log_line_details(log, list_at(snapshot, "lines"));
        for (const auto* key : {"allowances", "charges", "amounts"})
            log.info(fmt::format("{}: {}", key, to_pretty_json(get(snapshot, key))));
    } catch (const std::exception& error) {
        LOG.warning("Beträge nicht aufgezeichnet: {}", error.what());
    }
}

// Id and creation time stay if meta has them already, while updated_at is renewed by each build.
// This has to run before add_doc, which takes doc.profile from the meta.profile set here.
void add_meta(Json& snapshot, const std::string& doc_type)
{
    const auto now = local_now_iso();
    auto& meta = ensure_object(snapshot, "meta");
    meta["doc_type"] = doc_type;
    meta["source"] = "UI";
    set_if_unset(meta, "snapshot_id", random_uuid());
    set_if_unset(meta, "created_at", now);
    meta["updated_at"] = now;
    set_if_unset(meta, "profile", "STANDARD_1.0");
}

// A document_id that is passed in goes before the numbers in the snapshot, but the result just
// fills gaps: a document_number already there is kept. Without any number nothing is written.
void add_number(Json& snapshot, const std::string& doc_type, const std::string& document_id)
{
    const auto number = document_id.empty()
        ? first_text(snapshot, {"doc_id", "invoice.number", "offer.number", "oc.number"})
        : document_id;
    if (number.empty())
        return;
    auto& doc = ensure_object(snapshot, "doc");
    set_if_unset(doc, "document_number", number);
    set_if_unset(doc, "document_id", number);
    set_if_unset(snapshot, "document_number", number);
    if (const auto block = type_block_key(doc_type); !block.empty())
        set_if_missing(ensure_object(snapshot, block), "number", number);
}

// Two languages are known: "EN" and "en" give "en"; anything else, such as "fr" or an empty text,
// gives "de". pdf_lang is overwritten with the result, whereas language and lang are filled where
// unset.
void add_language(Json& snapshot, const std::string& doc_type)
{
    auto& settings = ensure_object(snapshot, "settings");
    const auto lang = to_lower(text_at(settings, "pdf_lang")) == "en" ? "en" : "de";
    settings["pdf_lang"] = lang;
    set_if_unset(
        ensure_object(snapshot, doc_type == DocumentType::INVOICE ? "invoice" : "doc"), "language", lang);
    set_if_unset(ensure_object(snapshot, "doc"), "lang", lang);
}

void add_doc(Json& snapshot, const std::string& doc_type)
{
    auto& doc = ensure_object(snapshot, "doc");
    doc["doc_type"] = doc_type;
    const auto& currency = get_path(snapshot, "settings.currency");
    // add_defaults runs later, so settings.currency may still be absent and "EUR" is needed here
    // too. Keep the two defaults equal.
    set_if_unset(doc, "currency", is_unset(currency) ? Json("EUR") : currency);
    set_if_unset(doc, "profile", get_path(snapshot, "meta.profile"));
    set_if_unset(doc, "mandant_id", trimmed_at(snapshot, "seller.company_profile_id"));
}

// Fills what is missing and overwrites nothing, so it can follow the steps that take values from
// the form. attachments_meta starts as an empty object here; tidy_attachments adds its default_dir
// later.
void add_defaults(Json& snapshot)
{
    auto& attachments = ensure_object(snapshot, "attachments");
    set_if_missing(attachments, "mode", "KEINE");
    set_if_missing(attachments, "default_dir", "");
    set_if_missing(attachments, "items", Json::array());
    set_if_missing(snapshot, "attachments_meta", Json::object());
    auto& settings = ensure_object(snapshot, "settings");
    set_if_missing(settings, "pdf_theme", "Corporate");
    set_if_missing(settings, "pdf_accent", "#70BFCB");
    set_if_missing(settings, "pdf_payment_qr_enabled", true);
    set_if_missing(settings, "currency", "EUR");
    auto& paths = ensure_object(settings, "paths");
    for (const auto* key : {"logo", "output_dir", "save_path"})
        set_if_missing(paths, key, "");
}

// The first status found at the top level, in meta or in doc, in that order, overwrites the
// others, so the three can't contradict each other. The type's own block is written but not asked:
// a differing status there is lost.
void unify_status(Json& snapshot, const std::string& doc_type)
{
    auto status = first_text(snapshot, {"status", "meta.status", "doc.status"});
    if (status.empty())
        status = DocumentStatus::DRAFT;
    for (const auto* path : {"status", "meta.status", "doc.status"})
        set_path(snapshot, path, status);
    if (const auto block = type_block_key(doc_type); !block.empty())
        ensure_object(snapshot, block)["status"] = status;
}

// One date, read and written at every place where a reader looks for it.
void unify_date(Json& snapshot, Paths paths)
{
    // The order of the paths is their priority. If no path has a date, nothing is written and no
    // empty members appear.
    for (const auto* source : paths) {
        const auto date = trimmed_at(snapshot, source);
        if (date.empty())
            continue;
        for (const auto* target : paths)
            set_path(snapshot, target, date);
        return;
    }
}

// The type's own block is listed first and so decides. With invoice.due_date empty and
// payment.due_date "2024-07-01", all four places get 2024-07-01. For a type other than invoice and
// offer nothing happens.
void unify_dates(Json& snapshot, const std::string& doc_type)
{
    if (doc_type == DocumentType::INVOICE)
        unify_date(snapshot, {"invoice.due_date", "payment.due_date", "doc.due_date", "due_date"});
    else if (doc_type == DocumentType::OFFER)
        unify_date(snapshot, {"offer.valid_until", "doc.valid_until", "valid_until"});
}

Json attachment_item(const Json& given)
{
    // Pairs of the current key and an older one. Order matters for rel_path, which is listed
    // twice: file_path is tried first, and uri counts only if rel_path is still missing. The older
    // member stays in the item.
    constexpr std::pair<const char*, const char*> OLDER_KEYS[]
        = {{"filename", "file_name"}, {"rel_path", "file_path"}, {"rel_path", "uri"}, {"mime", "mime_type"},
            {"hash", "sha256"}, {"note", "description"}, {"kind", "type"}};
    Json item = given.is_object() ? given : Json::object();
    if (given.is_string())
        item["filename"] = trimmed(as_text(given));
    for (const auto& [key, older] : OLDER_KEYS)
        if (is_missing(item, key) && !is_unset(get(item, older)))
            item[key] = Json(get(item, older));
    // An item with a path but no file name is named after the last part of the path:
    // "belege/plan.pdf" gives "plan.pdf".
    const auto path = trimmed(first_text(item, {"rel_path", "path"}));
    if (is_unset(get(item, "filename")) && !path.empty())
        item["filename"] = from_path(to_path(path).filename());
    return item;
}

void tidy_attachments(Json& snapshot)
{
    auto& attachments = snapshot["attachments"];
    auto items = Json::array();
    std::unordered_set<std::string> seen;
    for (const auto& given : list_at(attachments, "items")) {
        if (!given.is_object() && is_empty(given))
            continue;
        auto item = attachment_item(given);
        // Two items count as the same if their path, or failing that their file name, matches
        // regardless of case: of "Docs/Plan.pdf" and "docs/plan.pdf" the first stays. Items with
        // neither can't be compared and are kept.
        const auto key = to_lower(trimmed(first_text(item, {"rel_path", "path", "filename"})));
        if (key.empty() || seen.insert(key).second)
            items.push_back(std::move(item));
    }
    // Mode and folder are read before the assignment below, which leaves just mode, default_dir
    // and items in the block. Without items the mode becomes "KEINE", whatever it was.
    const auto mode = items.empty() ? "KEINE" : text_at(attachments, "mode", "KEINE");
    const auto folder = trimmed_at(attachments, "default_dir");
    attachments = {{"mode", mode}, {"default_dir", folder}, {"items", std::move(items)}};
    set_if_missing(ensure_object(snapshot, "attachments_meta"), "default_dir", folder);
}

// Logs the type and counts, not the content of the document. It runs after tidy_attachments, so
// duplicates are already out of attachments_count.
void log_statistics(const Json& snapshot, const std::string& doc_type)
{
    const auto count = [&](const char* path) { return list_at(snapshot, path).size(); };
    log_safe_event("snapshot.stats",
        {{"ok", true}, {"operation", "build_snapshot_from_ui"}, {"doc_type", doc_type},
            {"counts",
                {{"positions_count", count("lines")}, {"attachments_count", count("attachments.items")},
                    {"allowances_count", count("allowances")}, {"charges_count", count("charges")}}}});
}

// Changes nothing outside team checkout mode. Within it, the mode and the readiness flag are
// written in any case, the other marks just when they have a value.
void mark_team_checkout(Json& snapshot)
{
    const auto context = get_active_context();
    if (context.operating_mode != TEAM_CHECKOUT_MODE)
        return;
    auto& meta = ensure_object(snapshot, "meta");
    meta["team_checkout_mode"] = TEAM_CHECKOUT_MODE;
    meta["team_checkout_workspace_ready"] = context.workspace_ready;
    const auto mark = [&](const char* key, const std::string& value) {
        if (!value.empty())
            meta[key] = value;
    };
    mark("team_checkout_db_id", context.db_id);
    mark("team_checkout_base_fingerprint", context.summary.workspace_base_fingerprint);
    mark("team_checkout_working_db_path", from_path(context.working_db_path));
}

}

SnapshotBuild SnapshotService::build_snapshot_from_ui(
    const std::string& doc_type, const std::string& document_id)
{
    // The caller gets either a snapshot or an error. The fixed German prefix keeps the error text
    // from being empty, which ok() relies on.
    try {
        return {build(doc_type, document_id), {}};
    } catch (const std::exception& error) {
        LOG.error("Snapshot konnte nicht erstellt werden: {}", error.what());
        return {{}, "Snapshot konnte nicht erstellt werden: " + database::describe_failure(error)};
    }
}

Json SnapshotService::build(const std::string& doc_type, const std::string& document_id)
{
    const auto ui_data = collect_ui_data(source_, doc_type, document_id);
    dump_for_support("01_ui_data_collected.json", ui_data);
    auto snapshot = sales_logic_.build_ui_snapshot(ui_data, doc_type);
    dump_for_support("02_snapshot_after_sales_logic.json", snapshot);

    // Prices again although the sales logic already did, because the record has been joined with
    // the form since then and the amounts must fit the lines it holds now. tax_breakdowns is
    // copied from this result and so has to follow.
    enrich_snapshot_with_totals(snapshot);
    trace_amounts(snapshot);
    snapshot["tax_breakdowns"] = Json(snapshot["amounts"]["tax_breakdown"]);
    add_meta(snapshot, doc_type);
    add_number(snapshot, doc_type, document_id);
    add_language(snapshot, doc_type);
    add_doc(snapshot, doc_type);
    add_defaults(snapshot);
    unify_status(snapshot, doc_type);
    ensure_all_blocks(snapshot, doc_type);
    keys_.fill_from(ui_data, snapshot);
    resolve_logo(snapshot, ui_data);
    // Dates and attachments come after keys_.fill_from, so that values it brought in are covered,
    // and before keys_.enforce.
    unify_dates(snapshot, doc_type);
    tidy_attachments(snapshot);
    keys_.enforce(snapshot);
    log_statistics(snapshot, doc_type);
    mark_team_checkout(snapshot);
    dump_for_support("snapshot_debug.json", snapshot);
    return snapshot;
}

// Replaces the whole amounts block and returns the caller's own object, not a copy.
Json& SnapshotService::enrich_snapshot_with_totals(Json& snapshot) const
{
    snapshot["amounts"] = sales_logic_.calculate_totals(
        list_at(snapshot, "lines"), list_at(snapshot, "allowances"), list_at(snapshot, "charges"));
    return snapshot;
}

std::vector<std::string> SnapshotService::validate_snapshot(const Json& snapshot) const
{
    try {
        return sales::validate_snapshot(snapshot, eas_codes_);
    } catch (const std::exception& error) {
        return {fmt::format("Validierung fehlgeschlagen: {}", error.what())};
    }
}

}
