#include "foundation/settings/settings_store.h"

namespace orvedo {

const Json& default_settings()
{
    static const Json defaults = Json::parse(R"({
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
    "language": "de",
    "theme": "custom",
    "accent_color": "#000000",
    "export_path": "",
    "payment_qr_enabled": true,
    "default_pdfa_enabled": false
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
    return defaults;
}

}
