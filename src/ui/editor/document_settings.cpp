/*
 * Collects what a new document starts with from the open repository, the settings store and the
 * app's own choices into one JSON object. Both functions also give a result when no repository is
 * open. document_settings takes its two use_default values from default_choices.
 */
#include "ui/editor/document_settings.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/letter_look.h"
#include "ui/contracts/stored_folder.h"
#include "ui/widgets/look/qt_text.h"

#include <algorithm>

namespace orvedo::ui {

Json document_settings(AppContext& app)
{
    SettingsStore store(get_config_path());
    const auto repo = app.repositories().repo();
    // Asks the repository if there is one, otherwise the setting itself, so the object has the
    // same keys either way.
    const auto stored
        = [&](const auto& setting) { return repo ? repo->get(setting) : setting.read(nullptr); };
    const auto choices = default_choices(app);
    const auto folder = stored_export_folder(app);
    const auto theme = store.get(settings::THEME_ID);
    // A PDF/A choice held by the app goes before the stored one. folder and theme are each written
    // under two keys.
    Json document{
        {"pdf_lang", from_qt(app.pdf_language())},
        {"pdf_default_pdfa_enabled",
            app.pdf_choices().default_pdfa_enabled.value_or(store.get(settings::PDFA_BY_DEFAULT))},
        {"include_logo", true},
        {"include_watermark", false},
        {"currency", "EUR"},
        {"due_days", stored(settings::DUE_DAYS)},
        {"default_save_dir", folder},
        {"use_default_intro", choices.intro},
        {"use_default_payment", choices.payment},
        {"theme_id", theme},
        {"scene", theme},
        {"datev_profile", trimmed(stored(settings::DATEV_PROFILE))},
        {"datev_debtor_base", trimmed(stored(settings::DATEV_DEBTOR_BASE))},
        {"datev", {{"extf700", store.get_setting("datev.extf700", Json::object())}}},
        {"paths", {{"logo", ""}, {"output_dir", folder}, {"save_path", ""}}},
    };
    // Merged last, so a key that letter_look brings replaces the same key above.
    document.update(letter_look(app));
    return document;
}

DefaultChoices default_choices(AppContext& app)
{
    const auto repo = app.repositories().repo();
    // Without a repository there are no default texts, no default dates and a term of 14 days.
    if (!repo)
        return {};
    // The order follows the fields of DefaultChoices: DEFAULT_TEXTS fills intro and DEFAULT_DATES
    // fills payment.
    return {repo->get(settings::DEFAULT_TEXTS), repo->get(settings::DEFAULT_DATES),
        repo->get(settings::DUE_DAYS)};
}

}
