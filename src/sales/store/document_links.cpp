/*
 * Stores directed links between documents in a table and mirrors them in a JSON file that is read
 * when the table cannot be. link_record brings a link into one normalized form, and put_link
 * writes it to the table, or queues it while there is none, before it touches the mirror. A link
 * is ended by setting is_active to 0, not by deleting it. sync_document_links derives the
 * program's own links from a snapshot and ends those that no longer follow from it. One rule runs
 * through both stores: the program does not alter an active link that the user has made.
 */
#include "sales/document/document_facts.h"
#include "sales/store/sales_repository.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("document_links");

constexpr const char* BY_PROGRAM = "workflow_auto"; // the origin of links that the user has not made
// These fields together identify a link, in the file as well as in the table. ON CONFLICT needs a
// unique index over exactly these columns. The link_id is not among them, so a repeated link keeps
// its first one.
constexpr const char* KEY_FIELDS[]
    = {"source_doc_type", "source_doc_id", "target_doc_type", "target_doc_id", "link_type"};

// Returns both types joined by _TO_ for the three known steps and MANUAL for every other pair,
// including a reversed one. links_of_origin reads MANUAL as a sign that no link should be made.
std::string infer_link_type(const std::string& source_type, const std::string& target_type)
{
    static constexpr const char* FOLLOW_UPS[][2] = {{DocumentType::OFFER, DocumentType::OC},
        {DocumentType::OC, DocumentType::INVOICE}, {DocumentType::OFFER, DocumentType::INVOICE}};
    for (const auto& [source, target] : FOLLOW_UPS)
        if (source_type == source && target_type == target)
            return source_type + "_TO_" + target_type;
    return "MANUAL";
}

// The record as table and file hold it; null for a link from nowhere or to itself.
Json link_record(const DocumentLink& link)
{
    const auto source_type = normalize_doc_type(link.source_doc_type);
    const auto target_type = normalize_doc_type(link.target_doc_type);
    const auto source = trimmed(link.source_doc_id);
    const auto target = trimmed(link.target_doc_id);
    // Type and id must both agree for a link to itself: an offer and an invoice may share a number
    // and still be linked.
    if (source.empty() || target.empty() || (source_type == target_type && source == target))
        return nullptr;
    const auto now = local_now_iso();
    // Empty fields get defaults: the number falls back to the id, the link type to the inferred
    // one, and the origin to the program. A caller who stores a link for the user must therefore
    // set the origin, or the program may later change it.
    return {{"link_id", random_uuid()}, {"source_doc_type", source_type}, {"source_doc_id", source},
        {"source_doc_number", text_or(trimmed(link.source_doc_number), source)},
        {"target_doc_type", target_type}, {"target_doc_id", target},
        {"target_doc_number", text_or(trimmed(link.target_doc_number), target)},
        {"link_type", text_or(to_upper(trimmed(link.link_type)), infer_link_type(source_type, target_type))},
        {"origin", text_or(to_lower(trimmed(link.origin)), BY_PROGRAM)}, {"is_active", 1},
        {"created_at", now}, {"updated_at", now}};
}

// One that the user has made himself ends by his hand alone.
void store_link(SQLite::Database& db, const Json& record)
{
    // The record's keys become the column names and are put into the SQL unescaped, so the record
    // must come from link_record or have the same keys. The values are bound in the same order.
    std::vector<std::string> names;
    database::Values values;
    for (const auto& [name, value] : record.items()) {
        names.push_back(name);
        values.push_back(value);
    }
    const std::vector<std::string> marks(names.size(), "?");
    // If the link exists, link_id and created_at stay as they were. WHERE lets the update pass if
    // the new record is the user's, the old one is the program's, or the old one has ended. In the
    // remaining case, such as the program ending the user's active link, the statement changes
    // nothing and raises no error.
    database::execute(db,
        fmt::format(
            "INSERT INTO document_links ({0}) VALUES ({1}) ON CONFLICT ({2}) DO UPDATE SET"
            " source_doc_number = excluded.source_doc_number, target_doc_number = excluded.target_doc_number,"
            " origin = excluded.origin, is_active = excluded.is_active, updated_at = excluded.updated_at"
            " WHERE excluded.origin <> '{3}' OR origin = '{3}' OR is_active = 0",
            join(names, ", "), join(marks, ", "), fmt::join(KEY_FIELDS, ", "), BY_PROGRAM),
        values);
}

bool is_same_link(const Json& a, const Json& b)
{
    return std::ranges::all_of(
        KEY_FIELDS, [&](const char* field) { return text_at(a, field) == text_at(b, field); });
}

// The same rule as the WHERE clause in store_link, applied to the file. Change both together, or
// table and mirror drift apart. A link without is_active counts as active.
bool may_change(const Json& link, const Json& record)
{
    return text_at(record, "origin") != BY_PROGRAM || text_at(link, "origin") == BY_PROGRAM
        || as_int(get(link, "is_active"), 1) == 0;
}

// The file mirrors the table and stands in for it while the database cannot be used.
void mirror_link(const std::filesystem::path& path, const Json& record)
{
    // The lock covers reading and writing. Without it, two programs could read the same list, and
    // the later write would drop the other's link.
    const auto lock = lock_file_changes(path);
    auto file = read_json_file(path);
    // The file may still hold good links that just cannot be read now. Writing a new list would
    // destroy them.
    if (file.status == JsonFile::Status::unreadable)
        return;
    // Damaged contents are kept under another name before the mirror begins again with an empty
    // list.
    if (file.status == JsonFile::Status::damaged)
        keep_damaged_aside(path);
    if (!file.value.is_array())
        file.value = Json::array();
    const auto known
        = std::ranges::find_if(file.value, [&](const Json& link) { return is_same_link(link, record); });
    // The fields copied for a known link are those that the table updates on conflict, so identity
    // and creation time survive here too.
    if (known == file.value.end())
        file.value.push_back(record);
    else if (may_change(*known, record))
        for (const char* field :
            {"source_doc_number", "target_doc_number", "origin", "is_active", "updated_at"})
            (*known)[field] = record[field];
    write_json_file(path, file.value);
}

// Gives the active links with the newest first, the same choice and order as the query in
// list_document_links, so callers see no difference when the file stands in.
std::vector<Json> links_in_file(const std::filesystem::path& path)
{
    const auto file = read_json_file(path);
    std::vector<Json> links;
    if (file.value.is_array())
        for (const Json& link : file.value)
            if (as_int(get(link, "is_active"), 1) == 1)
                links.push_back(link);
    std::ranges::stable_sort(
        links, std::greater{}, [](const Json& link) { return text_at(link, "created_at"); });
    return links;
}

// The values are assigned by position and are all texts, so a swapped pair would compile and mix
// up source and target.
DocumentLink link_from(const Json& record)
{
    return {normalize_doc_type(text_at(record, "source_doc_type")), text_at(record, "source_doc_id"),
        normalize_doc_type(text_at(record, "target_doc_type")), text_at(record, "target_doc_id"),
        text_at(record, "source_doc_number"), text_at(record, "target_doc_number"),
        text_at(record, "link_type"), text_at(record, "origin")};
}

// Turns a record into the view from one of its two ends, or nothing if the document is at neither.
// Types in the record are normalized before the comparison, so type has to be passed in normalized
// form.
std::optional<LinkedDocument> seen_from(const Json& record, const std::string& type, const std::string& id)
{
    LinkedDocument linked;
    linked.link = link_from(record);
    linked.link_id = text_at(record, "link_id");
    linked.created_at = text_at(record, "created_at");
    linked.updated_at = text_at(record, "updated_at");
    const auto& link = linked.link;
    // From the source's side the link goes out and the target is the linked document; from the
    // target's side it is the reverse.
    const bool out = link.source_doc_type == type && link.source_doc_id == id;
    if (!out && !(link.target_doc_type == type && link.target_doc_id == id))
        return std::nullopt;
    linked.direction = out ? "out" : "in";
    linked.linked_doc_type = out ? link.target_doc_type : link.source_doc_type;
    linked.linked_doc_id = out ? link.target_doc_id : link.source_doc_id;
    linked.linked_doc_number
        = text_or(out ? link.target_doc_number : link.source_doc_number, linked.linked_doc_id);
    return linked;
}

}

// The check for write permission is made here and not in put_link, which sync_document_links calls
// directly.
bool SalesRepository::create_document_link(const DocumentLink& link)
{
    ensure_write_allowed("Dokumentenverknüpfung speichern");
    return put_link(link_record(link));
}

// True means that the link is in the table or waits in the queue. Failing to mirror it is only
// logged, since the table can still answer. False covers a null record, a failed write, and having
// neither database nor files to use.
bool SalesRepository::put_link(const Json& record)
{
    if (record.is_null())
        return false;
    try {
        if (use_db_) {
            auto db = connect(database::Access::write);
            // A record that store_link leaves unchanged in favour of the user's link still counts
            // as stored.
            store_link(db, record);
        } else if (files_.can_stand_in())
            files_.add_pending({PENDING_LINK, text_at(record, "link_id"), {}, record, {}, {}});
        else
            return false;
    } catch (const std::exception& error) {
        LOG.warning("Verknüpfung nicht gespeichert: {}", error.what());
        return false;
    }
    try { // the link is stored, whatever becomes of its copy
        mirror_link(files_.links_file(), record);
    } catch (const std::exception& error) {
        LOG.warning("Kopie der Verknüpfung nicht gespeichert: {}", error.what());
    }
    journal({{"documents", text_at(record, "target_doc_type"), text_at(record, "target_doc_id")}});
    return true;
}

// A later document with the number of a deleted one starts without its links.
void SalesRepository::end_mirrored_links(const std::string& doc_type, const std::string& doc_id) const
{
    const auto path = files_.links_file();
    if (!std::filesystem::exists(path))
        return;
    try {
        const auto lock = lock_file_changes(path);
        auto file = read_json_file(path);
        // A file whose contents are not a list is left alone: there are no links in it to end.
        if (!file.value.is_array())
            return;
        bool changed = false;
        for (Json& link : file.value)
            if (as_int(get(link, "is_active"), 1) == 1 && seen_from(link, doc_type, doc_id)) {
                link["is_active"] = 0;
                changed = true;
            }
        if (changed)
            write_json_file(path, file.value);
    } catch (const std::exception& error) {
        LOG.warning("Verknüpfungen nicht beendet: {}", error.what());
    }
}

// Writes to the table only, without the mirror or the journal, and passes errors on to the caller,
// where put_link would return false.
void SalesRepository::take_over_link(const Json& record)
{
    auto db = connect(database::Access::write);
    store_link(db, record);
}

std::vector<LinkedDocument> SalesRepository::list_document_links(
    const std::string& doc_type, const std::string& doc_id) const
{
    const auto type = normalize_doc_type(doc_type);
    const auto id = trimmed(doc_id);
    std::vector<LinkedDocument> result;
    // An empty id would match no proper link, since link_record refuses empty ends.
    if (id.empty())
        return result;
    std::vector<Json> records;
    try {
        if (use_db_) {
            auto db = connect(database::Access::read);
            // UNION ALL removes no duplicates, but none can arise: a row would need the same
            // document at both ends, and link_record does not make such links.
            records = database::query(db,
                "SELECT * FROM document_links WHERE is_active = 1 AND source_doc_type = ?1"
                " AND source_doc_id = ?2 UNION ALL SELECT * FROM document_links WHERE is_active = 1"
                " AND target_doc_type = ?1 AND target_doc_id = ?2 ORDER BY created_at DESC",
                {type, id});
        } else
            records = links_in_file(files_.links_file());
    } catch (const std::exception& error) {
        LOG.warning("Verknüpfungen nicht aus der Datenbank gelesen: {}", error.what());
        // The mirror is also used when the query fails, so the list may lack changes that never
        // reached the file.
        records = links_in_file(files_.links_file());
    }
    // The file's records concern all documents and are filtered here. Those from the query pass as
    // well, because this step also works out direction and partner.
    for (const Json& record : records)
        if (auto linked = seen_from(record, type, id))
            result.push_back(std::move(*linked));
    return result;
}

namespace {

// A document made by a conversion says where it comes from.
std::vector<Json> links_of_origin(const Json& snapshot)
{
    // Both the flag and the origin must say that a conversion made the document. Otherwise it
    // yields no links, and sync_document_links ends those its former version had.
    const Json& context = get_path(snapshot, "meta.workflow_link_context");
    if (!flag_at(context, "auto_link_enabled") || to_lower(text_at(context, "origin")) != "workflow")
        return {};
    DocumentLink link;
    link.target_doc_type = document_type(snapshot);
    link.target_doc_id = text_at(snapshot, "doc_id");
    link.target_doc_number = document_number(snapshot);
    link.source_doc_type = normalize_doc_type(text_at(context, "source_doc_type"));
    link.source_doc_id = trimmed_at(context, "source_doc_id");
    link.source_doc_number = text_at(context, "source_doc_number");
    if (link.source_doc_id.empty())
        return {};
    std::vector<Json> links;
    // A pair outside the known steps gets no direct link, but the link to the original offer below
    // is still considered.
    if (infer_link_type(link.source_doc_type, link.target_doc_type) != "MANUAL")
        links.push_back(link_record(link));

    // If offer A became confirmation B and B became invoice C, C gets two links, from B and from
    // A. If C was made from A directly, is_source prevents the second, which would be the same
    // link again.
    const auto offer = trimmed_at(context, "source_offer_doc_id");
    const bool is_source = link.source_doc_type == DocumentType::OFFER && link.source_doc_id == offer;
    if (link.target_doc_type == DocumentType::INVOICE && !offer.empty() && !is_source) {
        link.source_doc_type = DocumentType::OFFER;
        link.source_doc_id = offer;
        link.source_doc_number = text_at(context, "source_offer_doc_number");
        links.push_back(link_record(link));
    }
    // link_record returns null for a link it refuses, and put_link should not be troubled with
    // those.
    std::erase(links, Json());
    return links;
}

}

// A source that was deleted has no links any more, and one that the document has lost has none to it.
void SalesRepository::sync_document_links(const Json& former, const Json& snapshot)
{
    const auto links = links_of_origin(snapshot);
    for (auto& link : links_of_origin(former))
        if (std::ranges::none_of(links, [&](const Json& kept) { return is_same_link(kept, link); })) {
            // The record carries the program's origin, so store_link and may_change ignore this
            // end if the user has since made the same link himself.
            link["is_active"] = 0;
            put_link(link);
        }
    for (const auto& link : links)
        if (document_exists(text_at(link, "source_doc_type"), text_at(link, "source_doc_id")))
            put_link(link);
}

}
