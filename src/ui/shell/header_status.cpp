#include "ui/shell/header_status.h"

#include "foundation/doc_texts.h"
#include "foundation/text.h"

namespace orvedo::ui {

std::string doc_type_label(std::string_view doc_type)
{
    const auto type = to_upper(trimmed(doc_type));
    if (type == DOC_TYPE_INVOICE)
        return "Rechnung";
    if (type == DOC_TYPE_OFFER)
        return "Angebot";
    return type == DOC_TYPE_OC ? "Auftragsbestätigung" : "Dokument";
}

HeaderStatus describe_document(std::string_view doc_type, std::string_view number, bool unsaved)
{
    HeaderStatus status;
    status.document = trimmed(doc_type_label(doc_type) + " " + trimmed(number));
    status.state = unsaved ? HeaderStatus::State::unsaved : HeaderStatus::State::saved;
    status.text = unsaved ? "● ungespeichert" : "✓ gespeichert";
    return status;
}

}
