#pragma once

#include "pdf/letter/letter.h"
#include "sales/form/editor_form.h"

// The texts that the program puts into new documents by itself. Where one of them stands in another kind of
// letter, or in another language, than it was made for, the fitting one takes its place, in the editor as on
// paper. What the user has written stays.
namespace orvedo::pdf {

// The letter in which a text stands.
struct TextPlace {
    LetterKind kind = LetterKind::invoice;
    std::string variant; // of an invoice: "DOWN_PAYMENT"
    std::string preceding_number; // of the invoice that it corrects
    std::string preceding_date;
    bool has_end_date = false; // of an offer

    bool gives_money() const { return variant == "CREDIT_NOTE"; }
    bool operator==(const TextPlace&) const = default;
};
TextPlace text_place(const Json& document, LetterKind kind);
TextPlace text_place(const sales::EditorForm& form);

class DefaultTexts {
public:
    // Whether the paragraph is the text of that name, in any language.
    bool has(std::string_view key, std::string_view paragraph) const;

    // `before`: the same letter as it was when the text was put there.
    std::string fitting(std::string text, const TextPlace& place, const LetterLanguage& language,
        const TextPlace& before) const;

    // The texts of the open document. True when one of them has changed.
    bool fit(sales::EditorForm& form, const TextPlace& before, std::string_view language) const;

private:
    LetterLanguage german_{"de"};
    LetterLanguage english_{"en"};
};

}
