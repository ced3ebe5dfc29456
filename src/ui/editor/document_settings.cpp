#include "ui/editor/document_settings.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "pdf/render/custom_theme.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/stored_folder.h"
#include "ui/widgets/look/qt_text.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

std::string theme_name(std::string_view stored)
{
    const auto name = to_lower(trimmed(stored));
    if (name == "standard")
        return "Standard";
    return name == "corporate" ? "Corporate" : "Custom";
}

std::string accent_color(const std::string& stored)
{
    const bool is_color = stored.size() == 7 && stored.front() == '#'
        && stored.find_first_not_of("0123456789abcdefABCDEF", 1) == std::string::npos;
    return is_color ? stored : "#000000";
}

}

Json document_settings(AppContext& app)
{
    SettingsStore store(get_config_path());
    const auto repo = app.repositories().repo();
    const auto stored
        = [&](const auto& setting) { return repo ? repo->get(setting) : setting.read(nullptr); };
    const auto choices = default_choices(app);
    const auto& pdf = app.pdf_choices();
    const auto folder = stored_export_folder(app);
    const auto theme = store.get(settings::THEME_ID);
    Json document{
        {"pdf_lang", from_qt(app.pdf_language())},
        {"pdf_theme", theme_name(pdf.theme.value_or(store.get_pdf_theme()))},
        {"pdf_accent", accent_color(pdf.accent.value_or(store.get(settings::PDF_ACCENT)))},
        {"pdf_payment_qr_enabled", pdf.payment_qr_enabled.value_or(store.get(settings::PAYMENT_QR))},
        {"pdf_default_pdfa_enabled", pdf.default_pdfa_enabled.value_or(store.get(settings::PDFA_BY_DEFAULT))},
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
    if (const auto values = store.get_setting(pdf::CUSTOM_THEME_SETTING); values.is_object())
        document["pdf_theme_values"] = values;
    return document;
}

DefaultChoices default_choices(AppContext& app)
{
    const auto repo = app.repositories().repo();
    if (!repo)
        return {};
    return {repo->get(settings::DEFAULT_TEXTS), repo->get(settings::DEFAULT_DATES),
        repo->get(settings::DUE_DAYS)};
}

}
