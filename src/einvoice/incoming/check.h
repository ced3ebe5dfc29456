#pragma once

#include "einvoice/model/finding.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

namespace orvedo::einvoice {

// Who knows the rules of an invoice: the official validator those of XRechnung, the profile pack those of
// ZUGFeRD.
enum class Rules { kosit, pack };

inline constexpr const char* NO_ATTACHMENT = "Diese PDF enthält keinen eingebetteten ZUGFeRD/XML-Anhang.";
inline constexpr const char* PDFA_RULE = "PDF/A"; // of the finding that the PDF file itself is faulty

struct FileCheck {
    std::string status; // GREEN, YELLOW, RED or NO_XML_ATTACHMENT; empty: there is no verdict
    std::string error_code; // why there is none: a program or its data are missing or have failed
    std::string message; // German: the outcome in a sentence, or what to do now
    Findings findings; // the worst first

    Rules rules = Rules::kosit;
    std::string specification; // what the invoice says that it follows (BT-24)
    std::string kosit_status; // "ACCEPTABLE", "REJECTED", …
    std::string conformance; // KoSIT's two sentences; either may be empty
    std::string assessment;
    std::string profile; // of the pack, by whose rules it was checked
    bool xsd_ok = false; // these three only with the pack's rules
    bool schematron_ok = false;
    int failed_asserts = 0;

    std::string attachment; // of a PDF: the name of the invoice in it
    std::optional<bool> pdfa_ok; // unset: not checked, because veraPDF is missing
    std::string pdfa_error_code; // "verapdf_missing", "pdfa_failed", …
    int pdfa_errors = 0;
    std::string pdfa_message;

    std::filesystem::path xml; // the invoice itself, for a PDF as it was taken out
    std::filesystem::path report_xml; // of the rules, with every finding
    std::filesystem::path report_html; // only from KoSIT
    std::filesystem::path svrl; // only from the pack
    std::filesystem::path report_pdfa;

    bool has_verdict() const { return !status.empty(); }
};

struct FileCheckOptions {
    std::filesystem::path folder; // for reports; must exist
    std::filesystem::path work; // for the invoice that is taken out of a PDF; empty: the same
    std::string name; // as reports shall call the document, without extension; empty: the file's
    // Instead of the rules that the invoice names. XRechnung is known to KoSIT alone.
    std::optional<Rules> rules;
    std::function<bool()> cancelled;
};

// Checks an invoice from outside, XML or a PDF with XML inside, by the rules that it says it follows. Only
// the document can make it RED. Takes up to a minute: run it on a worker. Never throws.
FileCheck check_file(const std::filesystem::path& file, const FileCheckOptions& options);

struct FileToCheck {
    std::filesystem::path file;
    FileCheckOptions options; // the first one's `cancelled` is for all
};
// The results in the order of the files, in much less time than one by one.
std::vector<FileCheck> check_files(const std::vector<FileToCheck>& files);

// Which rules an invoice of this specification is checked by. Nothing while no pack is active that might know
// it.
std::optional<Rules> rules_for(const std::string& specification, bool in_pdf);

}
