/*
 * Fills templates to make document numbers, and keeps the templates and the running counters in
 * two JSON files of one folder. A Numbering reads both files when it is built and then works from
 * memory, writing a file back after each change. generate_number raises the counter, saves it and
 * resolves the template, while previews and frame leave the counters alone. A file that cannot be
 * read and cannot be moved away blocks writing to it for the life of the instance;
 * shared_numbering then builds a new one on its next call.
 */
#include "sales/rules/numbering.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/matching.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <memory>

namespace orvedo::sales {

namespace {

const Logger LOG("sales_numbering");

constexpr const char* CONFIG_FILE = "numbering_config.json";
constexpr const char* COUNTER_FILE = "sales_counters.json";
constexpr size_t MAX_FIELD_LENGTH = 10;

struct TypeRow {
    const char* key;
    const char* prefix;
    const char* default_template;
};

// get_template_sets takes these rows by index as invoice, offer and oc, so their order must stay.
constexpr TypeRow TYPES[] = {
    {"invoice", "RE", "RE-{YYYY}-{CUSTOMER}-T{TOOL}-{STAGE}"},
    {"offer", "AN", "AN-{YYYY}-{CUSTOMER}-T{TOOL}-{COUNTER}"},
    {"oc", "CO", "CO-{YYYY}-{CUSTOMER}-T{TOOL}-{COUNTER}"},
};

const TypeRow* find_type(const std::string& doc_type)
{
    const auto row = std::ranges::find_if(TYPES, [&](const auto& type) { return doc_type == type.key; });
    return row == std::end(TYPES) ? nullptr : row;
}

Json default_templates()
{
    auto templates = Json::object();
    for (const auto& type : TYPES)
        templates[type.key] = type.default_template;
    return templates;
}

Json default_config()
{
    return {{"templates", default_templates()},
        {"settings",
            {{"auto_normalize", true}, {"max_field_length", MAX_FIELD_LENGTH},
                {"counter_format", "numeric"}}}};
}

// Only ASCII letters and digits, in capitals, at most ten.
std::string reduced(std::string_view field)
{
    // Other characters are dropped and do not count towards the limit: "k-4711/ab" becomes
    // "K4711AB". As no hyphen survives, a field cannot break up the counter key.
    std::string result;
    for (const char letter : field) {
        if (result.size() == MAX_FIELD_LENGTH)
            break;
        if ((letter >= 'A' && letter <= 'Z') || (letter >= '0' && letter <= '9'))
            result += letter;
        else if (letter >= 'a' && letter <= 'z')
            result += static_cast<char>(letter - 'a' + 'A');
    }
    return result;
}

Date issue_date(const NumberingContext& context)
{
    // Only a text with a hyphen reaches parse_date. One in another notation gives today, whatever
    // parse_date would make of it.
    const auto date
        = context.date_issue.find('-') == std::string::npos ? std::nullopt : parse_date(context.date_issue);
    return date.value_or(today());
}

// Without a tool of its own, an order confirmation takes that of its offer.
std::string tool_of(const NumberingContext& context)
{
    // The offer number "AN-2026-4711-T77-3" gives the tool 77. If it does not follow that pattern,
    // the tool stays empty.
    const auto offer
        = context.tool_number.empty() ? extract_fields_from_number(context.source_offer) : std::nullopt;
    return offer ? offer->tool : context.tool_number;
}

std::string counter_key(const NumberingContext& context)
{
    return join({context.doc_type, to_iso(issue_date(context)).substr(0, 4),
                    text_or(reduced(context.customer_number), "NOCUST"),
                    text_or(reduced(tool_of(context)), "NOTOOL")},
        "-");
}

// An empty customer or tool stays empty here, unlike in counter_key, so that resolve can drop its
// part of the number. The names must match those of get_available_variables.
std::map<std::string, std::string> placeholder_values(const NumberingContext& context, long long counter)
{
    const auto date = to_iso(issue_date(context));
    const auto* type = find_type(context.doc_type);
    // Custom fields count by position; their names play no role, and a missing one is empty.
    const auto custom = [&](size_t index) {
        return index < context.custom_fields.size() ? reduced(context.custom_fields[index].second)
                                                    : std::string();
    };
    return {{"PREFIX", type ? type->prefix : "DOC"}, {"YYYY", date.substr(0, 4)}, {"YY", date.substr(2, 2)},
        {"MM", date.substr(5, 2)}, {"DD", date.substr(8, 2)}, {"CUSTOMER", reduced(context.customer_number)},
        {"TOOL", reduced(tool_of(context))}, {"PROJECT", reduced(context.project_number)},
        {"COUNTER", std::to_string(counter)}, {"STAGE", reduced(context.stage)}, {"CUSTOM1", custom(0)},
        {"CUSTOM2", custom(1)}};
}

using Values = std::map<std::string, std::string>;

// One part of a number, up to the next separator.
struct Part {
    std::string text;
    bool has_placeholder = false;
    bool has_value = false;
};

// A part whose placeholders are all empty goes with its separator: without a customer, RE-2026-{CUSTOMER}-01
// is RE-2026-01.
std::string resolve(const std::string& text, const Values& values)
{
    // Reads the text character by character and closes a part at each separator. Braces that do
    // not enclose a known name, or that never close, are copied as plain text.
    constexpr std::string_view SEPARATORS = "-/_. ";
    std::string number;
    std::string separator;
    Part part;
    const auto finish = [&](const std::string& next_separator) {
        // Fixed text around an empty placeholder goes as well: "T{TOOL}" without a tool leaves no
        // lone "T". One filled placeholder is enough to keep the part, and a part without
        // placeholders always stays.
        if (!part.has_placeholder || part.has_value) {
            number += separator + part.text;
            // The separator moves on only with a part that is kept. After a dropped part the one
            // before it still waits, so "A-{CUSTOMER}/B" without a customer becomes "A-B", and a
            // dropped first part leaves no separator at the front.
            separator = next_separator;
        }
        part = {};
    };
    for (size_t i = 0; i < text.size();) {
        const auto end = text[i] == '{' ? text.find('}', i) : std::string::npos;
        const auto value
            = end == std::string::npos ? values.end() : values.find(text.substr(i + 1, end - i - 1));
        if (value != values.end()) {
            part.text += value->second;
            part.has_placeholder = true;
            part.has_value |= !value->second.empty();
            i = end + 1;
        } else if (SEPARATORS.find(text[i]) != SEPARATORS.npos) {
            finish(std::string(1, text[i++]));
        } else {
            part.text += text[i++];
        }
    }
    // No separator follows the last part, so it has to be closed here or it would be lost.
    finish({});
    return number;
}

// One bad template rejects the whole set. load_config is milder and replaces just the bad one.
bool are_valid_templates(const Json& templates)
{
    return templates.is_object() && std::ranges::all_of(templates, [](const Json& text) {
        return text.is_string() && is_valid_template(text.get_ref<const std::string&>());
    });
}

// A file that cannot be understood is kept aside for the user. One that cannot be read just now stays where
// it is, and then nothing may be written there: false.
bool make_way(const std::filesystem::path& path, const JsonFile& file)
{
    // The result becomes the writable flag of the file. A file that was read but has the wrong
    // shape also comes here and is put aside.
    LOG.error("{} ist nicht lesbar: {}", from_path(path.filename()), file.error);
    if (file.status == JsonFile::Status::unreadable)
        return false;
    try {
        keep_damaged_aside(path);
        return true;
    } catch (const std::exception& failure) {
        // The old file is still in its place, so writing must stay off or the next save would
        // overwrite it.
        LOG.error("Die Datei konnte nicht beiseitegelegt werden: {}", failure.what());
        return false;
    }
}

// Empty until shared_numbering is first called, and again after reset_numbering_cache.
std::unique_ptr<Numbering> instance;

}

Numbering::Numbering() : Numbering(get_data_dir()) { }

Numbering::Numbering(std::filesystem::path data_folder) : folder_(std::move(data_folder))
{
    load_counters();
    load_config();
}

void Numbering::load_config()
{
    // The defaults go in first, so that every early return below leaves a usable configuration.
    config_ = default_config();
    auto file = read_json_file(folder_ / CONFIG_FILE);
    if (file.status == JsonFile::Status::missing)
        return;
    // A file without "templates" is accepted, as get_template then falls back to the built-in
    // ones. A "templates" that is no object would break the loop below and makes the file
    // unusable.
    if (!file.ok() || !file.value.is_object()
        || (!is_missing(file.value, "templates") && !get(file.value, "templates").is_object())) {
        config_writable_ = make_way(folder_ / CONFIG_FILE, file);
        // Stays set even when the file was moved aside and writing is possible again, because the
        // user's own templates are not in force either way.
        defaults_apply_ = true;
        return;
    }
    config_ = std::move(file.value);
    if (is_missing(config_, "templates"))
        return;
    for (auto& [doc_type, text] : config_["templates"].items()) {
        // The loop writes straight into config_. A replaced template is not saved here, but the
        // next save_config carries it into the file.
        if (text.is_string() && is_valid_template(text.get_ref<const std::string&>()))
            continue;
        LOG.warning("Ungültiges Template für {}: {}", doc_type, text.dump());
        const auto* type = find_type(doc_type);
        // A type without a row in TYPES has no default to fall back on and gets an empty template.
        text = type ? type->default_template : "";
    }
}

void Numbering::load_counters()
{
    const auto file = read_json_file(folder_ / COUNTER_FILE);
    if (file.status == JsonFile::Status::missing)
        return;
    if (!file.ok() || !file.value.is_object()) {
        // The counters start out empty then, and only at_least keeps new numbers above those of
        // the stored documents.
        counters_writable_ = make_way(folder_ / COUNTER_FILE, file);
        return;
    }
    for (const auto& [key, value] : file.value.items())
        counters_[key] = as_int(value);
}

// Failures are logged and not passed on: the change then holds in memory until the instance is
// replaced, and callers such as set_template still report success.
void Numbering::save(const char* name, const Json& content, bool writable)
{
    if (!writable) {
        LOG.error("{} wird nicht überschrieben, weil die alte Datei nicht lesbar ist", name);
        return;
    }
    try {
        write_json_file(folder_ / name, content);
    } catch (const std::exception& error) {
        LOG.error("{} konnte nicht gespeichert werden: {}", name, error.what());
    }
}

void Numbering::save_config()
{
    save(CONFIG_FILE, config_, config_writable_);
}

void Numbering::save_counters()
{
    auto content = Json::object();
    for (const auto& [key, value] : counters_)
        content[key] = value;
    save(COUNTER_FILE, content, counters_writable_);
}

std::string Numbering::generate_number(const NumberingContext& context)
{
    // An unknown key is created with 0, and the reference changes the map itself, which
    // save_counters then writes.
    auto& counter = counters_[counter_key(context)];
    // Closes the gap to documents that the counter does not know: at 4, an at_least of 9 gives 9,
    // while an at_least of 3 gives 5. A new key gives 1 by default.
    counter = std::max(counter + 1, context.at_least);
    // Saved before the number is handed out, so that a rejected one is not proposed again. The
    // counter also rises for templates that do not show it, such as the default one for invoices.
    save_counters();
    return resolve(get_template(context.doc_type), placeholder_values(context, counter));
}

NumberFrame Numbering::frame(const NumberingContext& context) const
{
    // A control character marks the place of the running part. reduced lets none through, so the
    // other fields cannot contain it.
    constexpr char RUNNING_PART = '\x01';
    const auto text = get_template(context.doc_type);
    NumberFrame result;
    result.counts_stages = text.find("{COUNTER}") == std::string::npos;
    auto values = placeholder_values(context, 0);
    // Set after placeholder_values, because reduced would strip the mark from a stage. As it is
    // not empty, resolve keeps the part even when the context names no stage.
    values[result.counts_stages ? "STAGE" : "COUNTER"] = RUNNING_PART;
    const auto number = resolve(text, values);
    // The default offer template gives "AN-2026-4711-T77-" before the mark and nothing after it.
    const auto place = number.find(RUNNING_PART);
    result.is_counted = place != std::string::npos;
    // Without a mark, place is npos and the whole number lands in before.
    result.before = number.substr(0, place);
    if (result.is_counted)
        result.after = number.substr(place + 1);
    return result;
}

std::string Numbering::get_next_counter_preview(const NumberingContext& context) const
{
    return preview_template(get_template(context.doc_type), context);
}

std::string Numbering::preview_template(const std::string& text, const NumberingContext& context) const
{
    // Looked up with find, so that a preview creates no entry. A key without a counter shows 1,
    // one that stands at 4 shows 5.
    const auto counter = counters_.find(counter_key(context));
    return resolve(text, placeholder_values(context, counter == counters_.end() ? 1 : counter->second + 1));
}

// The stored template comes first, then the built-in one; an unknown type without either gives an
// empty text.
std::string Numbering::get_template(const std::string& doc_type) const
{
    const auto& templates = get(config_, "templates");
    if (!is_missing(templates, doc_type))
        return as_text(get(templates, doc_type));
    const auto* type = find_type(doc_type);
    return type ? type->default_template : "";
}

bool Numbering::set_template(const std::string& doc_type, const std::string& text)
{
    if (!is_valid_template(text))
        return false;
    // Creates "templates" if the configuration lacks it. The other types still get their defaults
    // through get_template.
    ensure_object(config_, "templates")[doc_type] = text;
    save_config();
    return true;
}

// Lists what the configuration stores, without the built-in fallbacks of get_template.
std::map<std::string, std::string> Numbering::get_all_templates() const
{
    std::map<std::string, std::string> templates;
    for (const auto& [doc_type, text] : object_at(config_, "templates").items())
        templates[doc_type] = as_text(text);
    return templates;
}

void Numbering::reset_to_defaults()
{
    // Replaces the whole object, so entries for types outside TYPES go as well; the other settings
    // stay.
    config_["templates"] = default_templates();
    save_config();
}

std::string Numbering::export_config() const
{
    return to_pretty_json(config_);
}

// All checks come before the assignment, so a rejected text changes nothing. An accepted one
// replaces the whole configuration, settings included, and leaves the counters as they are.
bool Numbering::import_config(const std::string& config_json)
{
    auto config = parse_json(config_json);
    if (!config || !config->is_object())
        return false;
    if (!is_missing(*config, "templates") && !are_valid_templates(get(*config, "templates")))
        return false;
    config_ = std::move(*config);
    save_config();
    return true;
}

CounterStatistics Numbering::get_counter_statistics() const
{
    CounterStatistics statistics;
    statistics.total_counters = counters_.size();
    for (const auto& [key, value] : counters_) {
        // Takes apart what counter_key has joined: "offer-2026-4711-77" at 5 adds 5 to each of the
        // four sums. Shorter keys count in total_counters only.
        const auto parts = split(key, "-");
        if (parts.size() < 4)
            continue;
        statistics.by_doc_type[parts[0]] += value;
        statistics.by_year[parts[1]] += value;
        statistics.by_customer[parts[2]] += value;
        statistics.by_tool[parts[3]] += value;
    }
    return statistics;
}

void Numbering::reset_counters()
{
    // From here on, only at_least keeps the next numbers from starting at 1 again.
    counters_.clear();
    save_counters();
}

const std::array<TemplateVariable, 12>& get_available_variables()
{
    // A name listed here but absent from placeholder_values would pass is_valid_template and then
    // stand in the number with its braces.
    static constexpr std::array<TemplateVariable, 12> VARIABLES{{
        {"PREFIX", "Dokument-Präfix (RE/AN/CO)"},
        {"YYYY", "4-stelliges Jahr"},
        {"YY", "2-stelliges Jahr"},
        {"MM", "Monat (01-12)"},
        {"DD", "Tag (01-31)"},
        {"CUSTOMER", "Kundennummer (normalisiert)"},
        {"TOOL", "Tool-Nummer"},
        {"PROJECT", "Projekt-Nummer"},
        {"COUNTER", "Fortlaufende Nummer"},
        {"STAGE", "Stufe/Level (für Rechnungen)"},
        {"CUSTOM1", "Benutzerdefiniertes Feld 1"},
        {"CUSTOM2", "Benutzerdefiniertes Feld 2"},
    }};
    return VARIABLES;
}

bool is_valid_template(const std::string& text)
{
    static const std::regex PLACEHOLDER("\\{([\\w\\x80-\\xff]+)\\}"); // umlauts are letters, too
    // The length is tested before the pattern runs over the text.
    if (text.empty() || text.size() > MATCHED_LENGTH)
        return false;
    // Only braces around word characters count as placeholders: "{A-B}" passes, and resolve leaves
    // it as text. A template without any placeholder is valid, too.
    for (std::sregex_iterator match(text.begin(), text.end(), PLACEHOLDER), end; match != end; ++match) {
        const auto name = match->str(1);
        if (std::ranges::none_of(
                get_available_variables(), [&](const auto& variable) { return name == variable.name; })) {
            LOG.warning("Ungültige Template-Variable: {}", name);
            return false;
        }
    }
    return true;
}

std::optional<NumberFields> extract_fields_from_number(const std::string& number)
{
    // "AN-2026-4711-T77-3" gives AN, 2026, 4711, 77 and 3. Customer and tool may be empty, and the
    // last field takes the rest with its hyphens. If resolve has dropped the customer, as in
    // "RE-2026-T77-01", the pattern no longer fits.
    static const std::regex PATTERN("(\\w+)-(\\d{4})-([^-]*)-T([^-]*)-(.+)");
    std::smatch match;
    if (!matches(number, match, PATTERN))
        return std::nullopt;
    return NumberFields{match.str(1), match.str(2), match.str(3), match.str(4), match.str(5)};
}

const std::vector<TemplateSet>& get_template_sets()
{
    // The first set takes its templates from TYPES and so follows any change of the defaults.
    static const std::vector<TemplateSet> SETS = {
        {"Standard (aktuell)", TYPES[0].default_template, TYPES[1].default_template,
            TYPES[2].default_template},
        {"Einfach", "RE-{YYYY}-{COUNTER}", "AN-{YYYY}-{COUNTER}", "CO-{YYYY}-{COUNTER}"},
        {"Mit Projekt", "RE-{YYYY}-{PROJECT}-{CUSTOMER}-{STAGE}", "AN-{YYYY}-{PROJECT}-{CUSTOMER}-{COUNTER}",
            "CO-{YYYY}-{PROJECT}-{CUSTOMER}-{COUNTER}"},
        {"Monatsbasiert", "RE-{YYYY}{MM}-{CUSTOMER}-T{TOOL}-{STAGE}",
            "AN-{YYYY}{MM}-{CUSTOMER}-T{TOOL}-{COUNTER}", "CO-{YYYY}{MM}-{CUSTOMER}-T{TOOL}-{COUNTER}"},
    };
    return SETS;
}

Numbering& shared_numbering()
{
    // Replacing the instance destroys the old one, so callers must not keep the reference beyond
    // the next call or a reset_numbering_cache.
    if (!instance || !instance->is_writable()) // it may be readable by now
        instance = std::make_unique<Numbering>();
    return *instance;
}

void reset_numbering_cache()
{
    instance.reset();
}

}
