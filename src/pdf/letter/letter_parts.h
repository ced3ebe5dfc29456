#pragma once

#include "pdf/letter/letter.h"
#include "sales/document/invoice_kind.h"

// The parts of a letter, each built from the same source.
namespace orvedo::pdf {

struct LetterSource {
    const Json& document;
    LetterKind kind;
    const LetterLanguage& language;
    sales::InvoiceKind invoice; // meaningful for invoices
    std::string currency;

    std::string t(std::string_view key, std::string_view fallback = {}) const
    {
        return language.t(key, fallback);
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

// Who writes to whom: `sender`, `address`, `info`, `title`, `running_title`, `delivery`, `footer`.
void add_letter_head(Json& letter, const LetterSource& source);

// `positions`, `last_positions`, `totals`, `tax_notes`, and whether the table shows a VAT column.
void add_letter_table(Json& letter, const LetterSource& source);

// How the customer pays: `payment` for invoices and dunning letters, `schedule` for offers.
void add_letter_payment(Json& letter, const LetterSource& source);

// The claims of a dunning letter: `claims` and `totals`.
void add_dunning_claims(Json& letter, const LetterSource& source);

// Paragraphs of a text: parted by blank lines and after the salutation.
Json paragraphs(const std::string& text);

// A label with its percentage unless it names one itself: "Rabatt 3 %".
std::string with_percent(const std::string& label, const Json& item, const LetterLanguage& language);

// In groups of four that stay on one line.
std::string grouped_iban(const std::string& iban);

}
