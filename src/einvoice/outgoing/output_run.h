#pragma once

#include "einvoice/bundles/syntax.h"
#include "einvoice/checks/checks.h"
#include "einvoice/model/einvoice.h"
#include "einvoice/outgoing/failures.h"
#include "sales/store/sales_repository.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// One run from an invoice to the file that is sent.
namespace orvedo::einvoice {

enum class OutputKind { xrechnung, zugferd_xml, zugferd_pdf };

struct OutputFormat {
    OutputKind kind = OutputKind::xrechnung;
    Syntax syntax = Syntax::UBL; // of an XRechnung; credit notes know only CII
    std::string specification; // of an XRechnung (BT-24); empty: the usual one
    std::string profile; // of ZUGFeRD: "EN16931"
    Recipient recipient = Recipient::business;
};

// All that a run needs, taken before the first dialog opens: what happens in the window meanwhile changes
// nothing of it.
struct OutputJob {
    OutputFormat format;
    Json snapshot; // the stored version, or the one built from the form; additions are laid over it
    std::string snapshot_id; // of the stored version; empty: the file is not kept with the document
    std::string logo_path; // for the letter of a document that names none itself
    std::shared_ptr<sales::SalesRepository> repository;
    std::function<bool()> cancelled;
};

struct OutputResult {
    Failure failure = Failure::none;
    std::string error_code; // of the failure, for logs and support
    std::string message; // German: why there is no file, and what to do
    std::string status; // of the official validator: "ACCEPTABLE", "REJECTED", …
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

    bool ok() const { return failure == Failure::none; }
};

// The syntax in which the invoice can leave.
Syntax effective_syntax(const Json& snapshot, const OutputFormat& format);
// What the file is called, with the document's number.
std::string suggested_name(const Json& snapshot, const OutputFormat& format);

// BT-10 as the file will have it, whether it was entered or not.
std::string buyer_reference(const Json& snapshot, const OutputFormat& format);

// What our own checks object to. Whatever passes is accepted by the official rules.
Findings check_document(const Json& snapshot, const OutputFormat& format);

// Whether rules and tools for this format are there; ask before the user has to answer anything. This and the
// following take seconds: run them on a worker. They never throw.
OutputResult check_requirements(const OutputFormat& format);

// Writes the invoice, has the official rules judge it, and puts it at the target only when they accept it.
// The document's attachments go into a folder beside an XRechnung.
OutputResult write_output(const OutputJob& job, const std::filesystem::path& target);
// The same check without a file at the end.
OutputResult try_output(const OutputJob& job);

// Puts an invoice in CII that exists already into a copy of the PDF. Neither is checked; the notes say when
// the result is no PDF/A-3.
OutputResult join_to_zugferd_pdf(const std::filesystem::path& base_pdf, const std::filesystem::path& xml);

}
