/*
 * Looks up screen texts in a German and an English JSON catalogue and fills their placeholders.
 * The catalogues and the language switch sit in one state object that is built, files included, on
 * first use; the functions that touch it take its mutex. A lookup tries the current language, then
 * German, then the caller's fallback or the key itself. Filling follows on a copy, outside the
 * lock.
 */
#include "foundation/settings/ui_texts.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <mutex>
#include <optional>

namespace orvedo::ui_texts {

namespace {

const Logger LOG("ui_texts");

const Json& built_in_german()
{
    static const Json texts = {
        {"dialog_titles",
            {{"numbering_config", "Nummerierungs-Konfiguration"}, {"sales_editor", "Dokumenten-Editor"},
                {"theme_editor", "PDF-Theme Einstellungen"}}},
        {"common",
            {{"btn_ok", "OK"}, {"btn_cancel", "Abbrechen"}, {"btn_save", "Speichern"},
                {"btn_close", "Schließen"}}},
    };
    return texts;
}

Json read_catalogue(const char* file_name)
{
    const auto path = get_resource_path("app/services/i18n") / file_name;
    const auto file = read_json_file(path);
    // A file that cannot be read and one whose root is no object end alike: a warning and an empty
    // catalogue.
    if (file.ok() && file.value.is_object())
        return file.value;
    LOG.warning("Texte nicht geladen: {} {}", from_path(path), file.error);
    return Json::object();
}

struct Catalogues {
    Json german;
    Json english;
};

Catalogues load()
{
    Catalogues loaded{read_catalogue("ui_i18n_de.json"), read_catalogue("ui_i18n_en.json")};
    // Only German has built-in texts. An empty English catalogue may stay empty, because `t` then
    // turns to German.
    if (loaded.german.empty())
        loaded.german = built_in_german();
    return loaded;
}

struct State {
    std::mutex mutex;
    Catalogues catalogues = load();
    bool english = false;
};

State& state()
{
    static State all;
    return all;
}

// Nothing when a placeholder has no value or a brace stands alone.
std::optional<std::string> filled(std::string_view text, Values values)
{
    std::string result;
    for (size_t at = 0; at < text.size(); ++at) {
        const char letter = text[at];
        if (letter != '{' && letter != '}') {
            result += letter;
        } else if (at + 1 < text.size() && text[at + 1] == letter) {
            result += letter;
            ++at;
        } else {
            // A lone "}" finds itself here, and the wrapped length makes substr take the rest; the
            // test below turns it away before anything is used. With n = 5, "{{{n}}}" gives "{5}":
            // doubled brace, value, doubled brace.
            const auto end = text.find('}', at);
            const auto name = text.substr(at + 1, end - at - 1);
            const auto value
                = std::find_if(values.begin(), values.end(), [&](auto& pair) { return pair.first == name; });
            if (letter == '}' || end == std::string_view::npos || value == values.end())
                return std::nullopt;
            result += value->second;
            at = end;
        }
    }
    return result;
}

}

std::string t(std::string_view key, std::string_view fallback, Values values)
{
    std::string text(fallback.empty() ? key : fallback);
    {
        const std::lock_guard lock(state().mutex);
        const auto& [german, english] = state().catalogues;
        const Json* found = state().english ? &get_path(english, key) : &get_path(german, key);
        // Also covers an English key that leads to a group of texts instead of a text.
        if (!found->is_string())
            found = &get_path(german, key);
        text = as_text(*found, text);
    }
    // Without values the text is not parsed at all, so doubled braces stay doubled.
    return values.size() == 0 ? text : filled(text, values).value_or(text);
}

std::string get_dialog_title(std::string_view dialog_key)
{
    return t("dialog_titles." + std::string(dialog_key));
}

std::string get_common_text(std::string_view text_key)
{
    return t("common." + std::string(text_key));
}

std::string get_tab_title(std::string_view tab_key)
{
    return t("tab_titles." + std::string(tab_key));
}

void set_ui_language(std::string_view language)
{
    const auto code = to_lower(language);
    const std::lock_guard lock(state().mutex);
    if (code == "de" || code == "en")
        state().english = code == "en";
}

std::string get_ui_language()
{
    const std::lock_guard lock(state().mutex);
    return state().english ? "en" : "de";
}

void reload_translations()
{
    // Reads the files before taking the lock, so that lookups in other threads need not wait for
    // the disk.
    auto loaded = load();
    const std::lock_guard lock(state().mutex);
    state().catalogues = std::move(loaded);
}

}
