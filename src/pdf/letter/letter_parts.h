#pragma once

#include "pdf/letter/default_texts.h"
#include "sales/document/invoice_kind.h"

// The parts of a letter, each built from the same source.
namespace orvedo::pdf {

struct LetterSource {
    const Json& document;
    LetterKind kind;
    const LetterLanguage& language;
    sales::InvoiceKind invoice; // meaningful for invoices
    std::string currency;
    TextPlace place;
    DefaultTexts defaults;
    // A cancellation takes amounts back and a credit note gives them, whichever sign they are stored with.
    bool turns_sign = false;

    bool cancels() const { return kind == LetterKind::invoice && invoice.variant == "CANCELLATION_INVOICE"; }
    bool credits() const { return kind == LetterKind::invoice && invoice.is_credit_note && !cancels(); }

    std::string t(std::string_view key, std::string_view fallback = {}) const
    {
        return language.t(key, fallback);
    }
    // A text of the document as people read it, without the default ones that do not fit here.
    std::string text(std::string_view path) const;
    // An amount or quantity with the sign that it has on paper.
    Decimal amount(const Json& record, std::string_view path) const
    {
        const auto stored = decimal_at(record, path);
        return turns_sign ? -stored : stored;
    }
};

// Rows of a label and a value that leave out what has no value.
class LabelledRows {
public:
    explicit LabelledRows(const LetterSource& source) : source_(source) { }

    void add(std::string_view label_key, const std::string& value, bool strong = false)
    {
        if (!value.empty())
            rows_.push_back({{"label", source_.t(label_key)}, {"value", value}, {"strong", strong}});
    }
    Json take() { return std::move(rows_); }

private:
    const LetterSource& source_;
    Json rows_ = Json::array();
};

// Who writes to whom: `sender`, `address`, `address_size`, `info`, `title`, `running_title`, `delivery`,
// `footer`, and whether it needs more room than most.
void add_letter_head(Json& letter, const LetterSource& source);

// `positions`, `last_positions`, `totals`, `tax_notes`, and whether the table shows a VAT column.
void add_letter_table(Json& letter, const LetterSource& source);

// How the customer pays: `payment` for invoices and dunning letters, `schedule` for offers.
void add_letter_payment(Json& letter, const LetterSource& source);

// `terms`: what was agreed on payment and delivery.
void add_letter_terms(Json& letter, const LetterSource& source);

// "#SKONTO#TAGE=7#PROZENT=2.00#" is for programs, wherever somebody has typed it.
std::string with_discounts_in_words(
    std::string text, const LetterLanguage& language, const std::string& currency);
// The agreed terms.
std::string payment_terms(const LetterSource& source);

// What stands above and below the table: `intro` and `closing`.
void add_letter_texts(Json& letter, const LetterSource& source);

// The claims of a dunning letter: `claims` and `totals`.
void add_dunning_claims(Json& letter, const LetterSource& source);

// Paragraphs of a text: parted by blank lines and after the salutation.
Json paragraphs(const std::string& text);

// A label with its percentage unless it names one itself: "Rabatt 3 %".
std::string with_percent(const std::string& label, const Json& item, const LetterLanguage& language);

// In groups of four that stay on one line.
std::string grouped_iban(const std::string& iban);

}
