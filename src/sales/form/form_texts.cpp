/*
 * Puts the catalogue's default texts into a form, or empties its text areas. `apply_text_policy`
 * chooses between the two. The defaults depend on the form's document type, so that has to be set
 * beforehand.
 */
#include "sales/form/form_texts.h"

#include "foundation/text.h"
#include "sales/document/lifecycle.h"

namespace orvedo::sales {

namespace {

// Empty when the catalogue lacks the key: a key must never stand in a document.
std::string catalogue_text(const DocTexts& texts, const std::string& key)
{
    const auto text = texts.t(key);
    return text == key ? std::string() : text;
}

std::string footer(const DocTexts& texts, const std::string& doc_type)
{
    // Only these types have a footer of their own. The others, and a type whose entry is missing
    // or empty, get the general "FOOT_THANKS".
    const bool known = doc_type == DocumentType::INVOICE || doc_type == DocumentType::OFFER
        || doc_type == DocumentType::OC;
    const auto text = known ? catalogue_text(texts, "FOOT_THANKS_" + doc_type) : std::string();
    return text.empty() ? catalogue_text(texts, "FOOT_THANKS") : text;
}

}

void load_default_texts(EditorForm& form, const DocTexts& texts, Texts mode)
{
    const auto put = [&](std::string& area, const std::string& text) {
        if (mode == Texts::replace || trimmed(area).empty())
            area = text;
    };
    // `put` overwrites with an empty text, too, when replacing. This one keeps what stands there
    // if the catalogue has nothing to offer.
    const auto put_if_any = [&](std::string& area, const std::string& text) {
        if (!text.empty())
            put(area, text);
    };
    const auto& doc_type = form.current_doc_type;
    // When only gaps are filled, a form that already has a language keeps it.
    if (mode == Texts::replace || form.language.empty())
        form.language = texts.language();
    put(form.text_intro, texts.get_default_intro(doc_type));
    put(form.text_payment, texts.get_default_payment(doc_type));
    put_if_any(form.text_footer, footer(texts, doc_type));
    // Without this switch the area is not touched, not even when replacing.
    if (form.use_default_reversecharge)
        put_if_any(form.text_reversecharge, catalogue_text(texts, "HINT_REVERSE_CHARGE_DEFAULT"));
    if (form.use_default_exportnote)
        put_if_any(form.text_exportnote, catalogue_text(texts, "HINT_EXPORT_DEFAULT"));
}

void clear_document_texts(EditorForm& form)
{
    // The notes go as well, unlike in `load_default_texts`.
    for (const auto area : {&EditorForm::text_intro, &EditorForm::text_payment, &EditorForm::text_footer,
             &EditorForm::text_reversecharge, &EditorForm::text_exportnote, &EditorForm::text_notes})
        (form.*area).clear();
}

void apply_text_policy(EditorForm& form, const DocTexts& texts, bool use_defaults)
{
    // Set here because `clear_document_texts` leaves the language alone.
    form.language = texts.language();
    if (use_defaults)
        load_default_texts(form, texts, Texts::replace);
    else
        clear_document_texts(form);
}

}
