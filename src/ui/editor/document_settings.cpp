#include "ui/editor/document_settings.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings_store.h"
#include "foundation/text.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/look/qt_text.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr int DUE_DAYS = 14;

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
    const auto stored = [&](const char* key, const char* fallback) {
        return repo ? repo->get_setting(key, fallback) : std::string(fallback);
    };
    const auto choices = default_choices(app);
    const auto& pdf = app.pdf_choices();
    const auto folder = trimmed(stored("default_export_dir", ""));
    const auto theme = as_text(store.get_setting("ui.theme_id", ""));
    return {
        {"pdf_lang", from_qt(app.pdf_language())},
        {"pdf_theme", theme_name(pdf.theme.value_or(store.get_pdf_theme()))},
        {"pdf_accent", accent_color(pdf.accent.value_or(as_text(store.get_setting("pdf.accent_color", ""))))},
        {"pdf_payment_qr_enabled",
            pdf.payment_qr_enabled.value_or(as_flag(store.get_setting("pdf.payment_qr_enabled", true)))},
        {"pdf_default_pdfa_enabled",
            pdf.default_pdfa_enabled.value_or(as_flag(store.get_setting("pdf.default_pdfa_enabled", false)))},
        {"include_logo", true},
        {"include_watermark", false},
        {"currency", "EUR"},
        {"due_days", as_int(stored("due_days", ""), DUE_DAYS)},
        {"default_save_dir", folder},
        {"use_default_intro", choices.intro},
        {"use_default_payment", choices.payment},
        {"theme_id", theme},
        {"scene", theme},
        {"datev_profile", trimmed(stored("datev_profile", ""))},
        {"datev_debtor_base", trimmed(stored("datev_debtor_base", "1400001"))},
        {"datev", {{"extf700", store.get_setting("datev.extf700", Json::object())}}},
        {"paths", {{"logo", ""}, {"output_dir", folder}, {"save_path", ""}}},
    };
}

DefaultChoices default_choices(AppContext& app)
{
    const auto repo = app.repositories().repo();
    const auto is_on = [&](const char* key) { return repo && as_int(repo->get_setting(key, "0")) != 0; };
    return {is_on("use_default_intro"), is_on("use_default_payment")};
}

}
