#pragma once

#include "foundation/time.h"

#include <array>
#include <string>
#include <string_view>
#include <vector>

// Keys and labels of the document editor. The form holds keys; lists show labels.
namespace orvedo::sales {

struct Label {
    const char* key;
    const char* text;
};

inline constexpr std::array<Label, 6> INVOICE_VARIANT_LABELS_DE{{
    {"STANDARD", "Rechnung"},
    {"DOWN_PAYMENT", "Abschlagsrechnung"},
    {"FINAL_INVOICE", "Schlussrechnung"},
    {"CORRECTION_INVOICE", "Korrekturrechnung"},
    {"CANCELLATION_INVOICE", "Stornorechnung"},
    {"CREDIT_NOTE", "Gutschrift"},
}};

// How a cancellation is written: as credit note or as corrected invoice.
inline constexpr std::array<Label, 2> STORNO_MODE_LABELS_DE{{
    {"CREDIT_NOTE", "Storno als Gutschrift (381)"},
    {"CORRECTION", "Storno als Korrekturrechnung (384)"},
}};

// UNTDID 4461, the usual ones first.
inline constexpr std::array<Label, 15> PAYMENT_MEANS_LABELS_DE{{
    {"58", "SEPA-Überweisung"},
    {"30", "Überweisung"},
    {"59", "SEPA-Lastschrift"},
    {"49", "Lastschrift"},
    {"48", "Bankkarte"},
    {"54", "Kreditkarte"},
    {"55", "Debitkarte"},
    {"10", "Barzahlung"},
    {"20", "Scheck"},
    {"31", "Abbuchung"},
    {"42", "Zahlung auf Bankkonto"},
    {"57", "Dauervereinbarung"},
    {"97", "Clearing zwischen Partnern"},
    {"1", "Zahlungsart nicht definiert"},
    {"ZZZ", "Sonstiges / Vereinbart"},
}};

// UNTDID 5305, as far as positions are offered them.
inline constexpr std::array<Label, 6> VAT_CATEGORY_LABELS_DE{{
    {"S", "mit MwSt"},
    {"Z", "Steuersatz 0 %, etwa Solaranlagen"},
    {"E", "steuerfrei, mit Grund"},
    {"AE", "der Kunde schuldet die Steuer (Reverse Charge, § 13b)"},
    {"K", "Lieferung an eine Firma in einem anderen EU-Land"},
    {"G", "Ausfuhr in ein Land außerhalb der EU"},
}};

// The key as it stands in the table, whatever its case and blanks; the first key for an unknown one.
std::string invoice_variant_key(std::string_view text);
std::string storno_mode_key(std::string_view text);

std::string get_invoice_variant_label_de(std::string_view variant_key);

// The document type code of UNTDID 1001, such as "380".
std::string derive_invoice_type_code(
    std::string_view invoice_variant, std::string_view storno_mode = "CREDIT_NOTE");
std::string get_invoice_variant_from_type_code(std::string_view type_code);

std::string get_doc_type_label(std::string_view doc_type, std::string_view lang = "de");

std::string get_status_label(std::string_view status);
std::string get_status_from_label(std::string_view label);
// The labels of the statuses this type can have, in the order of the list.
std::vector<std::string> get_allowed_status_labels(std::string_view doc_type);
// A status or its label as a key that this type allows; DRAFT for any other text.
std::string validate_status(std::string_view doc_type, std::string_view status);

std::string d_today();
std::string d_future(int days);

// "58 - SEPA-Überweisung" is the code 58: what stands before the first " - ".
std::string code_before_dash(std::string_view text);
// The code with its label, as the list of payment means shows it; the bare code when it has none.
std::string payment_means_display(std::string_view code);

// Called by nothing yet.
std::string get_invoice_variant_from_label_de(std::string_view label);
std::string get_storno_mode_label_de(std::string_view mode_key);
std::string get_storno_mode_from_label_de(std::string_view label);
std::string get_doc_type_from_label(std::string_view label, std::string_view lang = "de");

}
