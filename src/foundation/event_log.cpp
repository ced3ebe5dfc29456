/*
 * Cleans records and appends them as JSON lines to two logs. Events go through `redact_event`,
 * which drops members by key and masks the texts; run records go through the `sanitize_`
 * functions, which also put placeholders for documents, files and paths and shorten long values.
 * Both end in `append_line`. A failed write is swallowed for an event but thrown for a run.
 */
#include "foundation/event_log.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/private_text.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <cmath>
#include <cxxabi.h>
#include <fstream>
#include <mutex>
#include <unicode/regex.h>

namespace orvedo {

namespace {

const Logger LOG("event_log");

// Holds for run records and command arguments; event texts keep their length.
constexpr size_t LONGEST_VALUE = 240;

// Replaces every match; compiled once, used by any thread.
class Mask {
public:
    // The masks are function statics, so a broken pattern throws at the first text to be masked,
    // not at program start.
    Mask(const char* pattern, const char* replacement, uint32_t flags = 0)
        : replacement_(icu::UnicodeString::fromUTF8(replacement))
    {
        UErrorCode error = U_ZERO_ERROR;
        pattern_.reset(icu::RegexPattern::compile(icu::UnicodeString::fromUTF8(pattern), flags, error));
        if (U_FAILURE(error))
            throw std::logic_error(std::string("broken pattern ") + pattern);
    }

    // The matcher carries the state of one search and is made anew for each call; the shared
    // pattern is only read, which lets threads use one mask together.
    void apply(icu::UnicodeString& text) const
    {
        UErrorCode error = U_ZERO_ERROR;
        const std::unique_ptr<icu::RegexMatcher> matcher(pattern_->matcher(text, error));
        if (U_SUCCESS(error))
            text = matcher->replaceAll(replacement_, error);
    }

private:
    std::unique_ptr<icu::RegexPattern> pattern_;
    icu::UnicodeString replacement_;
};

// The masks run in the given order, each on what the one before it left.
std::string masked(std::string_view text, std::initializer_list<const Mask*> masks)
{
    auto unicode
        = icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int32_t>(text.size())));
    for (const Mask* mask : masks)
        mask->apply(unicode);
    std::string result;
    unicode.toUTF8String(result);
    return result;
}

std::string redact_event_text(std::string_view text)
{
    static const Mask ADDRESS_WORD(R"(\b(?:Straße|Str\.|PLZ)\b)", "<ADDR>", UREGEX_CASE_INSENSITIVE);
    // Any five digits that stand alone count as a postcode, so other numbers of that length are
    // masked, too; six digits in a row stay.
    static const Mask POSTCODE(R"(\b\d{5}\b)", "<ZIP>");
    return masked(mask_private_text(text), {&ADDRESS_WORD, &POSTCODE});
}

std::string class_name(const std::exception& error)
{
    // The demangled name is allocated with malloc, hence `free`. When demangling fails, the raw
    // type name serves.
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(typeid(error).name(), nullptr, nullptr, nullptr), std::free);
    return name ? name.get() : typeid(error).name();
}

bool contains_any(const std::string& text, std::initializer_list<const char*> parts)
{
    return std::any_of(
        parts.begin(), parts.end(), [&](const char* part) { return text.find(part) != std::string::npos; });
}

// The listed parts match anywhere in the key, so "total" also blocks "subtotal". "name" must be
// the whole key, so that "file_name" stays.
bool is_blocked_event_key(std::string_view key)
{
    const auto name = to_lower(trimmed(key));
    return name == "name"
        || contains_any(name,
            {"iban", "bic", "amount", "total", "address", "email", "doc_number", "document_number",
                "invoice_id", "tax_id", "phone", "customer", "account", "bank"});
}

// Walks down through objects and arrays. A blocked key takes everything below it along; numbers,
// booleans and null under other keys pass unchanged.
Json redact_event(const Json& value)
{
    if (value.is_string())
        return redact_event_text(value.get_ref<const std::string&>());
    if (!value.is_structured())
        return value;
    Json result = value.is_array() ? Json::array() : Json::object();
    for (const auto& [key, member] : value.items()) {
        if (value.is_array())
            result.push_back(redact_event(member));
        else if (!is_blocked_event_key(key))
            result[key] = redact_event(member);
    }
    return result;
}

bool holds_xml(std::string_view text)
{
    // The text is in lower case by now, so the markers must be, too.
    return contains_any(to_lower(text), {"<?xml", "<invoice", "<rsm:", "<ram:", "urn:cen.eu:en16931"});
}

bool holds_pdf(std::string_view text)
{
    return contains_any(to_lower(text), {"%pdf", "jvber"});
}

Json sanitize_value(const Json& value)
{
    if (!value.is_string())
        return value;
    // Masking comes before shortening, because a cut through the middle of a private text could
    // keep its pattern from matching.
    const auto text = mask_private_text(value.get_ref<const std::string&>());
    if (holds_xml(text))
        return "<XML_CONTENT>";
    if (holds_pdf(text))
        return "<PDF_CONTENT>";
    const auto shortened = first_characters(text, LONGEST_VALUE);
    return shortened.size() < text.size() ? shortened + "...(truncated)" : text;
}

// Drops a member when its key contains one of the parts, so "pdf_hash" goes as well as "pdf".
// Anything but an object becomes an empty object.
Json sanitize_mapping(const Json& mapping)
{
    Json result = Json::object();
    if (!mapping.is_object())
        return result;
    for (const auto& [key, value] : mapping.items()) {
        if (contains_any(to_lower(trimmed(key)),
                {"stdout", "stderr", "xml", "pdf", "payload", "content", "invoice", "customer", "iban",
                    "bic"}))
            continue;
        if (value.is_object())
            result[key] = sanitize_mapping(value);
        else if (value.is_array()) {
            result[key] = Json::array();
            for (const auto& item : value)
                result[key].push_back(item.is_object() ? sanitize_mapping(item) : sanitize_value(item));
        } else
            result[key] = sanitize_value(value);
    }
    return result;
}

// The order decides the placeholder: content comes first, then the file kind, then the path.
// "/data/a.xml" thus becomes "<XML_FILE>", which says more than "<PATH>". An option that begins
// with a slash counts as a path.
std::string sanitize_argument(const std::string& argument)
{
    if (holds_xml(argument))
        return "<XML_CONTENT>";
    if (holds_pdf(argument))
        return "<PDF_CONTENT>";
    const auto lower = to_lower(argument);
    constexpr std::pair<const char*, const char*> FILES[]
        = {{".xml", "<XML_FILE>"}, {".pdf", "<PDF_FILE>"}, {".fo", "<FO_FILE>"}};
    for (const auto& [extension, name] : FILES)
        if (lower.ends_with(extension))
            return name;
    const bool drive = argument.size() > 2 && argument[1] == ':' && argument[2] == '\\';
    if (drive || argument.starts_with('/') || argument.starts_with("\\\\"))
        return "<PATH>";
    return as_text(sanitize_value(argument));
}

// One mutex serves both logs, so lines from several threads of this program do not mix. The file
// is opened for each line, and the flush brings out a write error before the stream is tested.
void append_line(const std::filesystem::path& path, const Json& record)
{
    static std::mutex mutex;
    const auto line = to_json_line(record) + "\n";
    const std::lock_guard lock(mutex);
    std::ofstream file(path, std::ios::app | std::ios::binary);
    file << line << std::flush;
    if (!file)
        throw std::system_error(std::make_error_code(std::errc::io_error), from_path(path));
}

}

void log_safe_event(std::string_view event, const Json& fields) noexcept
{
    try {
        Json record{{"ts", utc_now_precise()}, {"event", event}};
        // Fields named "ts" or "event" replace the values set above. Redaction follows the merge,
        // so it covers the event's own text, too.
        if (fields.is_object())
            record.update(fields);
        append_line(get_safe_log_path("safe_events.jsonl"), redact_event(record));
    } catch (const std::exception& error) {
        LOG.debug("Event {} lost: {}", event, error.what());
    }
}

// Goes down the chain of nested exceptions by recursion and puts each cause on a line of its own,
// the outermost first.
SafeException sanitize_exception(const std::exception& error)
{
    const auto name = class_name(error);
    auto text = redact_event_text(name + ": " + error.what());
    try {
        std::rethrow_if_nested(error);
    } catch (const std::exception& cause) {
        text += "\n" + sanitize_exception(cause).text;
    }
    return {name, text};
}

std::string short_document_id(std::string_view doc_id)
{
    return "id#" + (doc_id.empty() ? "none" : sha1_hex(doc_id).substr(0, 8));
}

std::string short_digest(std::string_view text)
{
    return sha256_hex(text).substr(0, 12);
}

Json log_run_metadata(const RunRecord& run)
{
    // Negative durations and NaN count as zero; 0.25 seconds become 250.
    const auto milliseconds = std::nearbyint(std::max(0.0, run.duration_sec) * 1000.0);
    Json record{{"ts", utc_now_precise()}, {"event", sanitize_value(run.event)},
        {"command", sanitize_command(run.command)},
        {"exit_code", run.exit_code ? Json(*run.exit_code) : Json()},
        {"duration_ms", static_cast<long long>(milliseconds)}, {"timed_out", run.timed_out},
        {"canceled", run.canceled}, {"versions", sanitize_mapping(run.versions)},
        {"hashes", sanitize_mapping(run.hashes)}, {"extra", sanitize_mapping(run.extra)}};
    append_line(get_safe_log_path(), record);
    return record;
}

// The arguments are joined without quotes: the text is for reading, not for running again.
std::string sanitize_command(const std::vector<std::string>& command)
{
    std::vector<std::string> arguments;
    for (const auto& argument : command)
        arguments.push_back(sanitize_argument(argument));
    return trimmed(join(arguments, " "));
}

std::filesystem::path get_safe_log_path(std::string_view file_name)
{
    // Done at each call, so logging goes on after the folder was deleted while the program runs.
    std::filesystem::create_directories(get_logs_root());
    return get_logs_root() / to_path(file_name);
}

}
