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

void put(std::string& area, const std::string& text, Texts mode)
{
    if (mode == Texts::replace || trimmed(area).empty())
        area = text;
}

std::string footer(const DocTexts& texts, const std::string& doc_type)
{
    const bool known = doc_type == DocumentType::INVOICE || doc_type == DocumentType::OFFER
        || doc_type == DocumentType::OC;
    const auto text = known ? catalogue_text(texts, "FOOT_THANKS_" + doc_type) : std::string();
    return text.empty() ? catalogue_text(texts, "FOOT_THANKS") : text;
}

}

void load_default_texts(EditorForm& form, const DocTexts& texts, Texts mode)
{
    const auto& doc_type = form.current_doc_type;
    if (mode == Texts::replace || form.language.empty())
        form.language = texts.language();
    put(form.text_intro, texts.get_default_intro(doc_type), mode);
    put(form.text_payment, texts.get_default_payment(doc_type), mode);
    if (const auto text = footer(texts, doc_type); !text.empty())
        put(form.text_footer, text, mode);
    load_tax_notes(form, texts, mode);
}

void load_tax_notes(EditorForm& form, const DocTexts& texts, Texts mode)
{
    const auto put_if_any = [&](std::string& area, const char* key) {
        if (const auto text = catalogue_text(texts, key); !text.empty())
            put(area, text, mode);
    };
    if (form.use_default_reversecharge)
        put_if_any(form.text_reversecharge, "HINT_REVERSE_CHARGE_DEFAULT");
    if (form.use_default_exportnote)
        put_if_any(form.text_exportnote, "HINT_EXPORT_DEFAULT");
}

void clear_document_texts(EditorForm& form)
{
    for (const auto area : {&EditorForm::text_intro, &EditorForm::text_payment, &EditorForm::text_footer,
             &EditorForm::text_reversecharge, &EditorForm::text_exportnote, &EditorForm::text_notes})
        (form.*area).clear();
}

void apply_text_policy(EditorForm& form, const DocTexts& texts, bool use_defaults)
{
    form.language = texts.language();
    if (use_defaults)
        load_default_texts(form, texts, Texts::replace);
    else
        clear_document_texts(form);
}

}
