/*
 * Builds two JSON objects, each once per process: what a new settings file contains, and the same
 * with further keys laid over it. The first comes from a literal whose empty places are then
 * filled from the named settings, the second from a copy of the first. Callers get const
 * references to these shared objects and have to copy before they change anything.
 */
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_store.h"

namespace orvedo {

namespace {

// Named settings say by themselves what counts.
template <class Value>
void add(Json& settings, const Setting<Value>& setting)
{
    // The fallback of a text setting is a string_view; Value(...) makes a std::string of it before
    // it becomes JSON, and leaves bool and int as they are.
    set_path(settings, setting.path, Value(setting.fallback));
}

Json new_file()
{
    // The five nulls under "pdf" only hold the place: the add calls below fill them, so those
    // values are kept solely in the named settings. In this raw string "\n" is an escape of JSON
    // and becomes a line break when parsed.
    auto defaults = Json::parse(R"({
  "paths": { "output_dir": "", "logo_path": "", "generator_root": "" },
  "xr_bundle": { "active": "current", "source": "auto" },
  "ui": { "language": "" },
  "generator": { "auto_add_to_path": true, "validate_on_startup": true },
  "xrechnung": { "last_export_dir": "" },
  "shared_db": { "enabled": false, "db_path": "", "stale_minutes": 5, "mode": "SHARED_SINGLE_WRITER" },
  "datev": {
    "extf700": {
      "advisor_number": "",
      "client_number": "",
      "account_length": 8,
      "encoding_mode": "utf8_bom",
      "debtor_start_number": 1400001,
      "revenue_accounts_by_vat": { "19.0": "8400", "7.0": "8300", "0.0": "8120" },
      "vat_keys_by_vat": { "19.0": "S0", "7.0": "S7", "0.0": "Z" },
      "currency": "EUR",
      "booking_text_template": "Rechnung {invoice_number} - {customer_name}",
      "document_ref_template": "{invoice_number}",
      "belegfeld2_maxlen": 60
    }
  },
  "dunning": {
    "defaults": {
      "dunning_fee_stage1": 0.0,
      "dunning_fee_stage2": 0.0,
      "dunning_fee_stage3": 0.0,
      "dunning_deadline_days_stage1": 7,
      "dunning_deadline_days_stage2": 7,
      "dunning_deadline_days_stage3": 7,
      "dunning_intro_text_stage1": "Sicherlich ist es Ihrer Aufmerksamkeit entgangen, dass die nachstehende Rechnung noch nicht beglichen wurde.\nWir bitten Sie, den offenen Betrag fristgerecht zu überweisen.",
      "dunning_intro_text_stage2": "Bisher konnten wir keinen Zahlungseingang feststellen.\nBitte begleichen Sie den ausgewiesenen Gesamtbetrag zeitnah.",
      "dunning_intro_text_stage3": "Trotz vorheriger Erinnerung ist die Forderung noch offen.\nWir fordern Sie hiermit letztmalig zur Zahlung auf.",
      "dunning_closing_text_stage1": "Vielen Dank für die zeitnahe Erledigung.",
      "dunning_closing_text_stage2": "Vielen Dank für die zeitnahe Erledigung.",
      "dunning_closing_text_stage3": "Vielen Dank für die zeitnahe Erledigung.",
      "dunning_interest_default_mode": "off",
      "dunning_interest_default_rate_pa": 0.0,
      "dunning_interest_allow_manual_amount": true
    }
  },
  "pdf": {
    "language": null,
    "theme": null,
    "accent_color": null,
    "export_path": "",
    "payment_qr_enabled": null,
    "default_pdfa_enabled": null
  },
  "onboarding": {
    "version": 1,
    "completed": false,
    "last_step": "",
    "skipped_steps": [],
    "completed_steps": [],
    "updated_at": ""
  },
  "gobd": { "backup_path": "", "last_backup_confirmed": "" }
})");
    add(defaults, settings::PDF_LANGUAGE);
    add(defaults, settings::PDF_THEME);
    add(defaults, settings::PDF_ACCENT);
    add(defaults, settings::PAYMENT_QR);
    add(defaults, settings::PDFA_BY_DEFAULT);
    return defaults;
}

// Takes its argument by value, so the defaults of a new file stay without these keys.
Json with_later_ones(Json defaults)
{
    add(defaults, settings::DUE_DAYS);
    add(defaults, settings::DATEV_DEBTOR_BASE);
    defaults["default_export_dir"] = "~/Downloads";
    defaults["datev_profile"] = "EXTF700";
    // update replaces or adds keys on this level only: "currency" and the others stay. The fees
    // are separate from those in "dunning.defaults": stage 1 is 5.0 here and 0.0 there.
    defaults["datev"]["extf700"].update(Json::parse(R"({
  "belegdatum_format": "ddMM",
  "belegfeld1_maxlen": 12,
  "belegfeld1_strategy": "normalize_stable",
  "dunning_fee_account": "840500",
  "dunning_fee_stage1": 5.0,
  "dunning_fee_stage2": 10.0,
  "dunning_fee_stage3": 15.0
})"));
    return defaults;
}

}

const Json& default_settings()
{
    // Built at the first call; the language makes sure that concurrent first calls build it once.
    static const auto defaults = new_file();
    return defaults;
}

const Json& fallback_settings()
{
    static const auto fallbacks = with_later_ones(default_settings());
    return fallbacks;
}

}
