#pragma once

#include "ui/shell/app_context.h"

#include <filesystem>
#include <functional>
#include <optional>

namespace orvedo::ui {

struct PdfOutcome {
    bool ok = false;
    std::string message;
};

// Turns the document that is open in the editor into a PDF at that path. It asks by itself where the
// document's status calls for it.
using PdfProducer
    = std::function<PdfOutcome(const std::string& doc_type, const std::filesystem::path& output)>;

// "Rechnung_RE-2026-0042.pdf"; without a number "Rechnung.pdf".
std::string suggest_pdf_name(std::string_view doc_type, std::string_view number);

// Asks where to save, writes the PDF of the open document and offers to show it.
void export_document_pdf(AppContext& app, QWidget* window, const PdfProducer& produce);

// Asks for a place for the dunning letter, writes it and keeps a copy with the artifacts; answers the copy's
// path. Nothing when the user cancels or when one of the two files is missing; he has then been told why.
std::optional<std::filesystem::path> generate_dunning_pdf(AppContext& app, QWidget* window, Json context);

// The parts of that which need no window.
struct DunningLetter {
    std::string number;
    int stage = 1;
    std::string invoice_id;
};
DunningLetter read_dunning_letter(const Json& context);
void set_dunning_language(Json& context, const std::string& language);
std::filesystem::path keep_dunning_copy(const std::filesystem::path& pdf, const DunningLetter& letter);

}
