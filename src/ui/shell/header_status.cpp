/*
 * Turns type, number and saved state into the header's texts.
 */
#include "ui/shell/header_status.h"

#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"

namespace orvedo::ui {

std::string doc_type_label(std::string_view doc_type)
{
    const auto type = to_upper(trimmed(doc_type));
    const auto label = sales::get_doc_type_label(type);
    // A type that comes back unchanged has no label of its own.
    return label == type ? "Dokument" : label;
}

HeaderStatus describe_document(std::string_view doc_type, std::string_view number, bool unsaved)
{
    HeaderStatus status;
    // Without a number the outer trim removes the space left behind: "Rechnung ", then "Rechnung".
    status.document = trimmed(doc_type_label(doc_type) + " " + trimmed(number));
    status.state = unsaved ? HeaderStatus::State::unsaved : HeaderStatus::State::saved;
    status.text = unsaved ? "● ungespeichert" : "✓ gespeichert";
    return status;
}

}
