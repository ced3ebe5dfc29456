/*
 * Reads the user's dunning defaults from the settings file and supplies the standard texts and the
 * filling of placeholders. read_dunning_settings turns loose JSON values into usable ones for each
 * stage, and leaves a text empty when it is not the user's own. default_dunning_intro and
 * default_dunning_closing give the text for that case in the letter's language. fill_dunning_text
 * then puts in the values, and unknown_dunning_placeholder finds what it would leave behind.
 */
#include "finance/dunning/dunning_settings.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/doc_texts.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::finance {

namespace {

constexpr const char* DEFAULTS = "dunning.defaults";
constexpr const char* CLOSING_KEY = "DUNNING_CLOSING_DEFAULT";
constexpr const char* PART_PAID = "PART_PAID";

// Compares with the German and the English catalogue text. Only the catalogue's side is trimmed
// here, so callers hand in trimmed text.
bool is_shipped(const std::string& text, const std::string& catalogue_key)
{
    return std::ranges::any_of(std::initializer_list{"de", "en"},
        [&](const char* language) { return text == trimmed(DocTexts(language).t(catalogue_key)); });
}

// A shipped text is not the user's own: it would stay in its language, whatever the letter's is.
std::string own_text(const Json& settings, const std::string& key, const std::string& catalogue_key)
{
    const auto text = trimmed(replace_all(text_at(settings, key), "\\n", "\n"));
    const bool is_own = text != trimmed(text_at(get_path(default_settings(), DEFAULTS), key))
        && !is_shipped(text, catalogue_key);
    return is_own ? text : std::string();
}

std::string intro_key(int stage, const char* kind = "DEFAULT")
{
    // Stage 4 gets the key of stage 3, as it has no texts of its own.
    return fmt::format("DUNNING_INTRO_STAGE{}_{}", own_stage(stage), kind);
}

Decimal amount_setting(const Json& settings, const std::string& key)
{
    // A negative amount counts as zero.
    return std::max(Decimal(), Decimal::from_double(number_at(settings, key)));
}

}

const StageDefaults& DunningSettings::of(int stage) const
{
    return stages[own_stage(stage) - 1];
}

DunningDays DunningSettings::days() const
{
    DunningDays result;
    // Keeps the order of the stages, so that DunningDays finds each one's days at the same index.
    std::ranges::transform(stages, result.days.begin(), &StageDefaults::deadline_days);
    return result;
}

DunningSettings read_dunning_settings()
{
    return read_dunning_settings(SettingsStore(get_config_path()).get_all_settings());
}

DunningSettings read_dunning_settings(const Json& file)
{
    const auto& stored = object_at(file, DEFAULTS);
    DunningSettings settings;
    for (int stage = 1; stage <= OWN_STAGES; ++stage) {
        auto& defaults = settings.stages[size_t(stage) - 1];
        const auto key = [&](const char* name) { return fmt::format("dunning_{}_stage{}", name, stage); };
        defaults.fee = amount_setting(stored, key("fee"));
        const int days = as_int(get(stored, key("deadline_days")));
        // 0 stands for "not set" and gives 7 days; a negative number gives 1, so that a deadline
        // lies at least a day ahead.
        defaults.deadline_days = days == 0 ? 7 : std::max(1, days);
        defaults.intro_text = own_text(stored, key("intro_text"), intro_key(stage));
        defaults.closing_text = own_text(stored, key("closing_text"), CLOSING_KEY);
    }
    const auto mode = to_lower(trimmed_at(stored, "dunning_interest_default_mode"));
    // Any other word, also none, switches interest off.
    settings.interest_mode = mode == "amount" ? InterestMode::amount
        : mode == "annual_rate_pa"            ? InterestMode::annual_rate
                                              : InterestMode::off;
    settings.interest_rate = amount_setting(stored, "dunning_interest_default_rate_pa");
    // Allowed unless the setting is there and says no.
    settings.allow_interest_amount = is_missing(stored, "dunning_interest_allow_manual_amount")
        || flag_at(stored, "dunning_interest_allow_manual_amount");
    return settings;
}

std::string default_dunning_intro(int stage, const std::string& language, const Decimal& paid)
{
    return DocTexts(language).t(intro_key(stage, paid > Decimal() ? PART_PAID : "DEFAULT"));
}

bool is_default_dunning_intro(int stage, const std::string& text)
{
    // The intro for a part-paid invoice counts as well, so a text is recognised whatever had been
    // paid when it was filled in.
    return is_shipped(trimmed(text), intro_key(stage))
        || is_shipped(trimmed(text), intro_key(stage, PART_PAID));
}

std::string default_dunning_closing(const std::string& language)
{
    return DocTexts(language).t(CLOSING_KEY);
}

std::string fill_dunning_text(std::string text, const PlaceholderValues& values)
{
    text = replace_all(std::move(text), "\\n", "\n");
    for (size_t place = 0; place < values.size(); ++place) {
        const auto name = fmt::format("{{{}}}", DUNNING_PLACEHOLDERS[place]);
        // The double braces have to go first. If "{deadline}" were replaced before "{{deadline}}",
        // the latter would end up as "{14.02.2026}", with a pair of braces left in the letter.
        text = replace_all(std::move(text), "{" + name + "}", values[place]);
        text = replace_all(std::move(text), name, values[place]);
    }
    return text;
}

std::string unknown_dunning_placeholder(const std::string& text)
{
    // Empty values make the known placeholders vanish, so the first brace left belongs to
    // something unknown. "Zahlbar bis {Frist}." gives "{Frist}".
    const auto left = fill_dunning_text(text, {});
    const auto start = left.find('{');
    if (start == std::string::npos)
        return {};
    const auto word = left.substr(start, left.find('\n', start) - start);
    const auto end = word.find('}');
    // Without a closing brace, the rest of that line is returned.
    return end == std::string::npos ? word : word.substr(0, end + 1);
}

}
