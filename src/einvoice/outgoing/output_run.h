#pragma once

#include "einvoice/checks/checks.h"
#include "einvoice/model/einvoice.h"
#include "sales/store/sales_repository.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// One run from an invoice to the file that is sent.
namespace orvedo::einvoice {

// All that a run needs, taken before the first dialog opens: what happens in the window meanwhile changes
// nothing of it.
struct OutputJob {
    Json snapshot; // the stored version, or the one built from the form; additions are laid over it
    std::string snapshot_id; // of the stored version; empty: the file is not kept with the document
    Recipient recipient = Recipient::business;
    std::string specification; // BT-24 of an XRechnung; empty: the usual one
    std::shared_ptr<sales::SalesRepository> repository;
    std::function<bool()> cancelled;
};

struct OutputResult {
    bool ok = false;
    std::string error_code; // for decisions; empty on success
    std::string status; // of the official validator: "ACCEPTABLE", "REJECTED", …
    std::string message; // German: what came of it
    std::vector<std::string>
        notes; // German: what the user should know beside success, such as a missing file
    Findings findings;

    std::filesystem::path file; // what was written; the checked XML after a rejection
    std::string profile; // "EN16931"; empty for XRechnung
    std::string guideline_id;
    // Unset: was not checked.
    std::optional<bool> xsd_ok;
    std::optional<bool> schematron_ok;
    std::optional<bool> pdfa_ok;
    std::filesystem::path report_xml; // of the official check
    std::filesystem::path report_html;
    std::filesystem::path svrl; // of ZUGFeRD rules
    std::string first_violation; // of PDF/A
    std::string attachment; // the one that cannot be part of the PDF
};

// Empty for an invoice without number.
std::string document_number(const Json& snapshot);
// The e-invoice of the job's document, with the files that the user has marked for embedding.
EInvoice invoice_of(const OutputJob& job);

// Keeps the file with its stored version. A final invoice keeps its first file of each kind: what is sent
// later and differs joins the invoice's attachments, and a note says so, as it does when nothing was kept.
void keep_sent_file(OutputResult& result, const OutputJob& job, std::string_view artifact_kind,
    const std::filesystem::path& file);

}
