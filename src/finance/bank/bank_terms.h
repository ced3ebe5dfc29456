#pragma once

#include <string>
#include <string_view>
#include <vector>

// The words in which bank transactions and their links to documents are stored.
namespace orvedo::finance {

inline constexpr const char* TARGET_TYPE_OUTGOING_INVOICE = "OUTGOING_INVOICE";
inline constexpr const char* TARGET_TYPE_INCOMING_DOC = "INCOMING_DOC";

// "CREDIT" (money received) or "DEBIT" (money paid), also from the words of bank statements; any other text
// in capitals.
std::string normalize_bank_tx_direction(std::string_view direction);

// Older links say "INVOICE" and "INCOMING" for the two types above.
std::string normalize_bank_link_target_type(std::string_view target_type);
// The type as it is stored today, then its older words.
std::vector<std::string> get_bank_link_target_type_aliases(std::string_view target_type);
bool is_incoming_bank_link_target_type(std::string_view target_type);
bool is_outgoing_bank_link_target_type(std::string_view target_type);

// "EUR" where the bank has named none.
std::string currency_or_euro(std::string_view text);

// For comparing names and IBANs of a bank transaction with stored ones: "Müller  GmbH" and "MUELLER GMBH"
// become the same text, "André" and "ANDRE" too.
std::string normalize_bank_match_text(std::string_view text);
// Its letters and digits alone, since banks write "Süß & Söhne, KG" as "SUESS + SOEHNE KG".
std::string bank_match_letters(std::string_view text);
// The same for each word, without "&" and "K.": "SCHULZ,ANDRE" has two.
std::vector<std::string> bank_match_words(std::string_view text);
std::string normalize_bank_match_iban(std::string_view iban);

// Called by nothing yet: the program compares what `normalize_bank_tx_direction` answers.
bool is_credit_bank_tx_direction(std::string_view direction);
bool is_debit_bank_tx_direction(std::string_view direction);

}
