/*
 * Brings a snapshot up to the keys listed in an optional JSON file. CanonicalKeys::load finds and
 * reads that file once and keeps its rows for the other methods. fill_from copies form values into
 * gaps, while enforce turns the listed fields into a tree of Skeletons and adds a default wherever
 * a member is absent. Both catch standard exceptions and log them, except that fill_from passes
 * silently over a missing file.
 */
#include "sales/document/canonical_keys.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"

#include <algorithm>
#include <map>
#include <stdexcept>

namespace orvedo::sales {

namespace {

const Logger LOG("snapshot_service");

constexpr const char* VERSIONS[] = {"V1.3", "V1.2", "V1.1"};
constexpr std::string_view LIST_STEP = "[n]";

// A type of its own, so that a missing file, which is allowed, can be told from a damaged one.
class NoKeyList : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The path from the environment comes first, but is passed over when it names no file. After that
// the folder counts before the version: V1.1 in app/services is taken even if docs holds V1.3.
std::filesystem::path find_key_file()
{
    std::vector<std::filesystem::path> candidates;
    if (const auto path = trimmed(platform::environment("OVS_CANONICAL_KEYSET_PATH")); !path.empty())
        candidates.push_back(to_path(path));
    const auto program = get_project_root();
    for (const auto* folder : {"app/services", "app/contract", "app/docs", "", "docs"})
        for (const auto* version : VERSIONS)
            candidates.push_back(
                program / folder / (std::string("REQ_Canonical_Snapshot-Keys") + version + ".json"));
    for (const auto& path : candidates)
        if (is_file(path))
            return path;
    throw NoKeyList("Canonical keyset JSON not found (searched V1.3, then V1.2, then V1.1). Set "
                    "OVS_CANONICAL_KEYSET_PATH to the absolute path.");
}

// The list begins at the first line that holds nothing but "["; what stands before is a free header.
std::optional<size_t> find_list(const std::string& text)
{
    // In "Keys\n[\n" the second line starts at 5, which is the answer. An indented "[" or a line
    // "[]" does not count. The min makes a last line without a line break end with the text.
    for (size_t start = 0; start < text.size();) {
        const auto end = std::min(text.find('\n', start), text.size());
        if (text[start] == '[' && trimmed(text.substr(start, end - start)) == "[")
            return start;
        start = end + 1;
    }
    return std::nullopt;
}

// What the listed fields ask of a record: members, among them records and lists with items of their own.
struct Skeleton {
    struct Member {
        std::string key;
        std::string field; // of a plain value: its full path
        std::unique_ptr<Skeleton> record;
        bool is_list = false;
        std::unique_ptr<Skeleton> item; // only of lists that do not lie in another list
    };
    std::vector<Member> members;

    // Finds the member or adds it. The reference holds only until the next member is added here,
    // since the vector may move; the nested skeletons lie behind pointers and stay where they are.
    Member& at(const std::string& key)
    {
        for (auto& member : members)
            if (member.key == key)
                return member;
        members.emplace_back().key = key;
        return members.back();
    }
};

// Follows the steps of a path and grows the tree on the way. "items[n].price.net" gives a list
// `items` whose item has a record `price` with the plain member `net`, and `net` remembers the
// full path.
void add_field(Skeleton& top, const std::string& field)
{
    auto* place = &top;
    const auto steps = split(field, ".");
    for (size_t i = 0; i < steps.size(); ++i) {
        if (steps[i].ends_with(LIST_STEP)) {
            auto& member = place->at(steps[i].substr(0, steps[i].size() - LIST_STEP.size()));
            // When fields disagree about a key, list and record replace each other and the last
            // one listed wins. A plain value displaces neither.
            member.is_list = true;
            member.record.reset();
            if (!member.item)
                member.item = std::make_unique<Skeleton>();
            place = member.item.get();
        } else if (i + 1 < steps.size()) {
            auto& member = place->at(steps[i]);
            member.is_list = false;
            if (!member.record)
                member.record = std::make_unique<Skeleton>();
            place = member.record.get();
        } else if (auto& member = place->at(steps[i]); !member.record && !member.is_list) {
            member.field = field;
        }
    }
}

// The notes are searched before the field name, and numbers before flags, so "Tax rate (bool)"
// gives 0.0 and not false. Without a hint the default is an empty text.
Json default_for(const Json& row)
{
    const auto notes = to_lower(text_at(row, "notes"));
    const auto field = text_at(row, "field");
    for (const auto* word : {"decimal", "percent", "rate"})
        if (notes.find(word) != std::string::npos)
            return 0.0;
    if (notes.find("bool") != std::string::npos || field.starts_with("settings.show_")
        || field.ends_with(".small_business"))
        return false;
    return "";
}

// Amounts and positions are worked out; a form only has what they are made of.
bool comes_from_the_form(std::string_view field)
{
    // The dot keeps "doc." from matching "document.x". "prepayments" has none, so that
    // "prepayments[n].amount" matches too.
    constexpr std::string_view BLOCKS[] = {"seller.", "buyer.", "payee.", "doc.", "invoice.", "offer.", "oc.",
        "delivery.", "payment.", "texts.", "reference.", "tax_representative.", "terms.", "paths.",
        "settings.", "attachments.", "prepayments"};
    return std::ranges::any_of(BLOCKS, [&](auto block) { return field.starts_with(block); });
}

// What kind of invoice it is stands at several places, which must agree.
void take_kind_of_invoice(const Json& ui_data, Json& snapshot)
{
    // Each row names places for one value. The first place filled in the form is copied to all
    // places of its row, over what the snapshot holds; a row the form leaves empty changes
    // nothing. A mode found only under doc.storno_mode thus reaches invoice.storno_mode as well.
    const std::vector<std::string> places[] = {{"invoice.invoice_variant", "doc.invoice_variant"},
        {"invoice.storno_mode", "doc.storno_mode"}, {"invoice.display_title", "doc.display_title"},
        {"invoice.invoice_type_code", "invoice.type_code", "doc.type_code"}};
    for (const auto& paths : places) {
        const auto given = std::ranges::find_if(
            paths, [&](const auto& path) { return !trimmed_at(ui_data, path).empty(); });
        if (given != paths.end())
            for (const auto& path : paths)
                set_path(snapshot, path, trimmed_at(ui_data, *given));
    }
}

using Rows = std::map<std::string, const Json*>;

enum class Items { filled, left_alone }; // of the lists in a record

// Walks record and skeleton side by side. A plain member gets its default only when absent or
// null; an existing 0, false or empty text stays. rows.at finds its row because the fields in the
// skeleton come from the same rows.
void add_members(Json& record, const Skeleton& skeleton, const Rows& rows, Items items)
{
    for (const auto& member : skeleton.members) {
        if (member.record) {
            add_members(ensure_object(record, member.key), *member.record, rows, items);
        } else if (!member.is_list) {
            if (get(record, member.key).is_null())
                record[member.key] = default_for(*rows.at(member.field));
        } else {
            auto& list = ensure_list(record, member.key);
            // No items are invented: an empty list stays empty. Inside an item, further lists are
            // only made sure of and not entered, so `left_alone` is passed down through its
            // records too.
            if (items == Items::filled)
                for (auto& item : list)
                    if (item.is_object())
                        add_members(item, *member.item, rows, Items::left_alone);
        }
    }
}

}

const std::vector<Json>& CanonicalKeys::load()
{
    // Either one shows that the list was read: a file of another name gives no version, an empty
    // list no rows. After a missing or unreadable file both are empty, and the next call looks
    // again.
    if (!version_.empty() || !rows_.empty())
        return rows_;
    const auto path = find_key_file();
    const auto content = platform::read_file(path);
    if (!content.ok())
        throw std::runtime_error(content.error);
    const auto start = find_list(content.text);
    if (!start)
        throw std::runtime_error("Canonical keyset JSON invalid (array start not found): " + from_path(path));
    const auto list = Json::parse(content.text.substr(*start));
    for (const auto& row : list)
        if (!is_missing(row, "field"))
            rows_.push_back(row);
    // The version comes from the file name alone; enforced_fields depends on it.
    const auto name = from_path(path.filename());
    for (const auto* version : VERSIONS)
        if (version_.empty() && name.find(version) != std::string::npos)
            version_ = version;
    return rows_;
}

// Adds to the caller's count, which must therefore start at 0. load runs before the first
// comparison, so version_ is known by then.
std::vector<std::string> CanonicalKeys::enforced_fields(size_t& skipped)
{
    std::vector<std::string> fields;
    for (const auto& row : load()) {
        auto field = text_at(row, "field");
        // In that version `attachments` was a list; now it is a record.
        if (version_ == "V1.1" && field.starts_with("attachments[n]."))
            ++skipped;
        else if (!field.empty())
            fields.push_back(std::move(field));
    }
    return fields;
}

void CanonicalKeys::fill_from(const Json& ui_data, Json& snapshot)
{
    try {
        for (const auto& row : load()) {
            // Of a list the whole is taken, or nothing.
            const auto field = text_at(row, "field");
            // "prepayments[n].amount" becomes "prepayments"; a field without a list step is kept
            // whole.
            const auto path = field.substr(0, field.find(LIST_STEP));
            if (!comes_from_the_form(field))
                continue;
            if (const auto& value = get_path(ui_data, path); !is_empty(value))
                set_path_if_empty(snapshot, path, value);
        }
        // Comes after the loop because it overwrites, where the loop only fills gaps.
        if (text_at(snapshot, "meta.doc_type") == DocumentType::INVOICE)
            take_kind_of_invoice(ui_data, snapshot);
    } catch (const NoKeyList&) {
        // `enforce` says so.
    } catch (const std::exception& error) {
        LOG.warning("Canonical keys not filled: {}", error.what());
    }
}

void CanonicalKeys::enforce(Json& snapshot)
{
    try {
        size_t skipped = 0;
        Skeleton skeleton;
        for (const auto& field : enforced_fields(skipped))
            add_field(skeleton, field);
        Rows rows;
        // Pointers into rows_, which must not change while the map is in use. enforced_fields has
        // loaded it above. If a field is listed twice, its last row decides the default.
        for (const auto& row : rows_)
            rows[text_at(row, "field")] = &row;
        add_members(snapshot, skeleton, rows, Items::filled);
        apply_known_legacy_aliases(snapshot);
        if (skipped > 0)
            LOG.warning("Canonical keyset V1.1 has a structural conflict for attachments; skipping {} fields "
                        "starting with attachments[n].*. Consider bumping keyset version.",
                skipped);
    } catch (const NoKeyList& error) {
        LOG.debug("{}", error.what());
    } catch (const std::exception& error) {
        // What was added before the failure stays in the snapshot.
        LOG.warning("Canonical keyset enforcement failed: {}", error.what());
    }
}

}
