/*
 * Decides the texts and colours of the bundle window from plain strings. A pipeline line loses its
 * leading marks, is lower-cased for the comparison, and is kept if it tells a result; the tone is
 * then read from the words of a message.
 */
#include "ui/einvoice/tools/bundle_rows.h"

#include "foundation/text.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

// Compared with lower-cased text, so new words in these lists must be lower case too.
constexpr std::string_view RESULTS[]
    = {"✅", "❌", "erfolg", "fehl", "error", "failed", "gate", "passed", "abgeschlossen"};
constexpr std::string_view DETAILS[] = {"running ", "collecting ", "executing ", "info:", "debug:"};
constexpr std::string_view GOOD[] = {"✅", "erfolgreich"};
constexpr std::string_view BAD[] = {"❌", "fehler", "fehlgeschlagen"};

template <size_t Count>
bool contains_any(const std::string& text, const std::string_view (&words)[Count])
{
    return std::ranges::any_of(
        words, [&](std::string_view word) { return text.find(word) != std::string::npos; });
}

// The line without "[2026-01-31 10:15:00] [INFO] ".
std::string message_of(std::string_view line)
{
    auto text = trimmed(line);
    // Takes off two marks at most; a bracket that is not closed by "] " stays in the text.
    for (int mark = 0; mark < 2 && text.starts_with('['); ++mark)
        if (const auto end = text.find("] "); end != std::string::npos)
            text = trimmed(text.substr(end + 2));
    return text;
}

}

std::string bundle_row_text(const einvoice::BundleInfo& bundle)
{
    if (bundle.is_active)
        return "✅ " + bundle.name + (bundle.is_valid ? "" : " (⚠️)");
    return (bundle.is_valid ? "   " : "⚠️ ") + bundle.name;
}

std::optional<std::string> pipeline_result(std::string_view line)
{
    auto message = message_of(line);
    const auto text = to_lower(message);
    const bool is_detail
        = std::ranges::any_of(DETAILS, [&](std::string_view start) { return text.starts_with(start); });
    // "running gate 3" contains "gate" but starts like a detail, so it is dropped; "ok: 3 files"
    // is kept.
    const bool is_result = contains_any(text, RESULTS) || text.starts_with("ok:") || text.starts_with("done");
    return is_result && !is_detail ? std::optional(std::move(message)) : std::nullopt;
}

Tone activity_tone(std::string_view message)
{
    const auto text = to_lower(message);
    // Success is tested first, so a message with words of both kinds turns green.
    if (contains_any(text, GOOD))
        return Tone::success;
    return contains_any(text, BAD) ? Tone::danger : Tone::normal;
}

}
