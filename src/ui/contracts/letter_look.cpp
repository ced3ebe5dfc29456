/*
 * Collects theme, accent colour, payment QR switch and custom theme values into one object, and
 * merges it into the settings of a document that is still a draft. A choice held by the app
 * context goes before the stored setting. The language is filled in where the document has none,
 * and last comes the logo of the company found through the document's parties.
 */
#include "ui/contracts/letter_look.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/form/form_load.h"
#include "sales/parties/present_parties.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

constexpr const char* LOGO_PLACES[] = {"paths.logo", "settings.paths.logo", "settings.logo_path"};

std::string theme_name(std::string_view stored)
{
    // Spaces and case do not count: " corporate " gives "Corporate", an empty or unknown name
    // "Custom".
    const auto name = to_lower(trimmed(stored));
    if (name == "standard")
        return "Standard";
    return name == "corporate" ? "Corporate" : "Custom";
}

std::string accent_color(const std::string& stored)
{
    // The size is tested first, so that front() is not asked of an empty text. "#1a2B3c" passes;
    // "#fff" has four characters and becomes black.
    const bool is_color = stored.size() == 7 && stored.front() == '#'
        && stored.find_first_not_of("0123456789abcdefABCDEF", 1) == std::string::npos;
    return is_color ? stored : "#000000";
}

void take_present_logo(Json& document, AppContext& app)
{
    const auto load = sales::load_form(document);
    const auto company
        = load.ok() ? sales::present_company(app.repositories().repo().get(), load.parties) : std::nullopt;
    if (!company)
        return;
    // Blanks the places in use before the first one is set; the other way round the new path would
    // be erased again.
    for (const auto* place : LOGO_PLACES)
        if (!get_path(document, place).is_null())
            set_path(document, place, "");
    set_path(document, LOGO_PLACES[0], company->form.logo_path);
}

}

Json letter_look(AppContext& app)
{
    SettingsStore store(get_config_path());
    const auto& choices = app.pdf_choices();
    Json look{
        {"pdf_theme", theme_name(choices.theme.value_or(store.get_pdf_theme()))},
        {"pdf_accent", accent_color(choices.accent.value_or(store.get(settings::PDF_ACCENT)))},
        {"pdf_payment_qr_enabled", choices.payment_qr_enabled.value_or(store.get(settings::PAYMENT_QR))},
    };
    if (const auto values = store.get_setting(CUSTOM_THEME_SETTING); values.is_object())
        look["pdf_theme_values"] = values;
    return look;
}

void take_present_look(Json& document, AppContext& app)
{
    if (sales::normalize_status(sales::document_status(document)) != sales::DocumentStatus::DRAFT)
        return;
    auto& settings = ensure_object(document, "settings");
    // letter_look leaves this key out when no object is stored, and update() removes nothing, so
    // old values would stay.
    settings.erase("pdf_theme_values");
    settings.update(letter_look(app));
    set_path_if_empty(settings, "pdf_lang", from_qt(app.pdf_language()));
    take_present_logo(document, app);
}

}
