/*
 * Masks a text in three passes, each on the result of the one before: the current user's folders
 * as literal text, then IBANs found by scanning and `is_iban`, then regular expressions for the
 * rest. The literal pass knows the real folders even where a profile lies in an unusual place,
 * while the patterns catch folders of other users. The scan also finds IBANs of other lengths than
 * the 22 characters the pattern expects.
 */
#include "foundation/private_text.h"

#include "foundation/letters.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/identity.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <stdexcept>
#include <unicode/regex.h>

namespace orvedo {

namespace {

// Throws std::logic_error on a bad expression, so that a mistake shows at the first use instead of
// leaving text unmasked. Case is ignored, so `[A-Z]` takes small letters too.
struct Mask {
    Mask(const char* expression, const char* with) : replacement(icu::UnicodeString::fromUTF8(with))
    {
        UErrorCode error = U_ZERO_ERROR;
        pattern.reset(icu::RegexPattern::compile(
            icu::UnicodeString::fromUTF8(expression), UREGEX_CASE_INSENSITIVE, error));
        if (U_FAILURE(error))
            throw std::logic_error(std::string("broken pattern ") + expression);
    }

    std::unique_ptr<icu::RegexPattern> pattern;
    icu::UnicodeString replacement;
};

std::string mask_patterns(const std::string& text)
{
    // In their order: the program's folder lies in the user's profile. However long a text without blanks is,
    // each letter is looked at only a few times.
    static const Mask MASKS[] = {
        {R"re(((?:password|passwort|kennwort|token|secret)[\w.-]{0,40}"?\s{0,9}[:=]\s{0,9})("[^"]*"|[^\s,;}"]+))re",
            "$1<SECRET>"},
        {R"((?<![A-Z0-9._%+\-])[A-Z0-9._%+\-]+@[A-Z0-9.\-]+\.[A-Z]{2,})", "<EMAIL>"},
        {R"(\b[A-Z]{2}\d{2}(?:[ \-]?\d{4}){4}[ \-]?\d{2}\b)", "<IBAN>"}, // also with a wrong check digit
        {R"([A-Z]:[\\/]+Users[\\/]+[^\\/:*?"<>|\r\n]+[\\/]+AppData[\\/]+Local(?=[\\/]))", "<LOCALAPPDATA>"},
        {R"([A-Z]:[\\/]+Users[\\/]+[^\\/:*?"<>|\r\n]*)", "<USERPROFILE>"},
        {R"((?<![\w.>])/home/[^/\s"]+)", "<HOME>"},
        {R"((?<![\w:>\\/])(?:\\{2,}|//)[^\\/\s"]+[\\/]+[^\\/\s"]+)", "<NETWORK>"},
    };
    auto unicode = icu::UnicodeString::fromUTF8(text);
    for (const auto& mask : MASKS) {
        UErrorCode error = U_ZERO_ERROR;
        const std::unique_ptr<icu::RegexMatcher> matcher(mask.pattern->matcher(unicode, error));
        if (U_SUCCESS(error))
            unicode = matcher->replaceAll(mask.replacement, error);
        if (U_FAILURE(error))
            return "<TEXT>"; // rather nothing than a secret
    }
    std::string result;
    return unicode.toUTF8String(result);
}

std::string mask_folders(std::string text)
{
    // The local folder normally lies inside the profile: were the profile replaced first, the
    // longer value would no longer be found.
    const std::pair<std::string, const char*> folders[]
        = {{platform::environment(APPDATA_ENV), "<LOCALAPPDATA>"},
            {platform::environment("USERPROFILE"), "<USERPROFILE>"},
            {from_path(platform::home_folder()), "<HOME>"}};
    // A value of one character, such as "/" for a home folder, would turn every slash into the
    // name.
    for (const auto& [folder, name] : folders)
        if (folder.size() > 1)
            text = replace_all(std::move(text), folder, name);
    return text;
}

bool is_word(char character)
{
    return is_digit(character) || is_ascii_letter(character);
}

// Where the IBAN ends that begins there, in one piece or with single blanks between its groups.
std::optional<size_t> end_of_iban(std::string_view text, size_t begin)
{
    // The scan goes on after a hit and keeps the last one, so that the longest candidate wins. A
    // following word that spoils the check leaves the earlier end in place.
    std::optional<size_t> end;
    std::string iban;
    for (size_t at = begin; at < text.size() && iban.size() < 34; ++at) {
        const char character = text[at];
        // A second blank in a row falls through to the check below and ends the scan.
        if (character == ' ' && at > begin && text[at - 1] != ' ')
            continue;
        const bool letter = is_ascii_letter(character);
        if (iban.size() < 2       ? !letter
                : iban.size() < 4 ? !is_digit(character)
                                  : !letter && !is_digit(character))
            break;
        iban += character;
        const bool word_ends = at + 1 == text.size() || !is_word(text[at + 1]);
        if (word_ends && is_iban(to_upper(iban)))
            end = at + 1;
    }
    return end;
}

std::string mask_ibans(std::string_view text)
{
    std::string result;
    for (size_t at = 0; at < text.size();) {
        // Inside a word no IBAN may begin: in "XDE89" the scan is tried at X but not at D.
        const bool word_begins = at == 0 || !is_word(text[at - 1]);
        if (const auto end = word_begins ? end_of_iban(text, at) : std::nullopt) {
            result += "<IBAN>";
            at = *end;
        } else
            result += text[at++];
    }
    return result;
}

}

std::string mask_private_text(std::string_view text)
{
    return mask_patterns(mask_ibans(mask_folders(std::string(text))));
}

}
