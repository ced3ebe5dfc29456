#include "einvoice/incoming/stored_checks.h"

#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/xrechnung/report.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "sales/files/artifact_store.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr const char* VALIDATED = "validated";
constexpr const char* DOCUMENT_TYPE = "INCOMING";
constexpr const char* SOURCE = "zugferd_incoming_widget"; // as documents of earlier versions have it

// Where the report lies below the artifacts; colleagues have them elsewhere. Empty for a check without one.
std::string keep_report(const std::string& incoming_id, const char* kind, const fs::path& report)
{
    if (!is_file(report))
        return {};
    const auto kept = sales::register_artifact(incoming_id, kind, DOCUMENT_TYPE, report);
    if (!kept.ok)
        throw std::runtime_error("Der Prüfbericht konnte nicht gespeichert werden: " + kept.error);
    return kept.rel_path;
}

// Faults that stand in no report: of the PDF file, or of an XML file that no rules could read.
Json unreported_findings(const FileCheck& check)
{
    auto findings = Json::array();
    for (const auto& finding : check.findings)
        if (check.report_xml.empty() || finding.rule == PDFA_RULE)
            findings.push_back(to_json(finding));
    return findings;
}

Finding finding_of(const Json& record)
{
    return {.rule = text_at(record, "code"),
        .message = text_at(record, "message"),
        .line = static_cast<int>(number_at(record, "line"))};
}

Json meta_of(const FileCheck& check)
{
    Json meta{{"status", check.status}, {"validation_status", check.status},
        {"guideline_id", check.specification}, {"error_code", check.error_code}, {"message", check.message}};
    if (check.status == "NO_XML_ATTACHMENT") {
        meta["intake_status"] = check.status;
        meta["error_code"] = "no_xml_attachment";
    }
    if (check.rules == Rules::kosit) {
        meta["validator"] = "kosit";
        meta["kosit_status"] = check.kosit_status;
        meta["errors"] = count(check.findings, Severity::error);
        meta["warnings"] = count(check.findings, Severity::warning);
        meta["conformance_text"] = check.conformance;
        meta["assessment_text"] = check.assessment;
    } else {
        meta["source"] = SOURCE;
        meta["xsd_ok"] = check.xsd_ok;
        meta["schematron_ok"] = check.schematron_ok;
        meta["failed_asserts"] = check.failed_asserts;
        meta["profile"] = check.profile;
    }
    if (auto findings = unreported_findings(check); !findings.empty())
        meta["findings"] = std::move(findings);
    // Without veraPDF the invoice itself decides, and nothing is said here.
    if (check.pdfa_ok) {
        meta["pdfa_ok"] = *check.pdfa_ok;
        meta["pdfa_errors"] = check.pdfa_errors;
    }
    return meta;
}

FileCheck check_of(const Json& meta)
{
    FileCheck check{.status = text_at(meta, "validation_status", text_at(meta, "status")),
        .message = text_at(meta, "message"),
        .rules = text_at(meta, "validator") == "kosit" ? Rules::kosit : Rules::pack,
        .specification = text_at(meta, "guideline_id"),
        .kosit_status = text_at(meta, "kosit_status"),
        .conformance = text_at(meta, "conformance_text"),
        .assessment = text_at(meta, "assessment_text"),
        .profile = text_at(meta, "profile"),
        .xsd_ok = flag_at(meta, "xsd_ok"),
        .schematron_ok = flag_at(meta, "schematron_ok"),
        .failed_asserts = static_cast<int>(number_at(meta, "failed_asserts"))};
    if (!is_missing(meta, "pdfa_ok"))
        check.pdfa_ok = flag_at(meta, "pdfa_ok");
    check.pdfa_errors = static_cast<int>(number_at(meta, "pdfa_errors"));
    std::ranges::transform(list_at(meta, "findings"), std::back_inserter(check.findings), finding_of);
    return check;
}

std::optional<fs::path> stored_file(const std::string& incoming_id, const char* kind)
{
    auto path = sales::resolve_artifact_path(incoming_id, kind);
    return path && is_file(*path) ? path : std::nullopt;
}

}

bool store_check(const database::SQLiteStore& store, const std::string& incoming_id, const FileCheck& check)
{
    IncomingDocuments documents(store);
    if (!check.has_verdict() || !documents.get_incoming_document(incoming_id))
        return false;
    auto meta = meta_of(check);
    meta["report_path"]
        = keep_report(incoming_id, sales::KIND_INCOMING_VALIDATION_REPORT_XML, check.report_xml);
    meta["report_html_path"]
        = keep_report(incoming_id, sales::KIND_INCOMING_VALIDATION_REPORT_HTML, check.report_html);
    documents.append_incoming_document_event(incoming_id, VALIDATED, meta);
    return true;
}

std::optional<FileCheck> load_check(const database::SQLiteStore& store, const std::string& incoming_id)
{
    const auto events = IncomingDocuments(store).list_incoming_document_events(incoming_id, {VALIDATED}, 1);
    if (events.empty())
        return std::nullopt;
    auto check = check_of(get(events.front(), "meta"));
    if (const auto report = stored_file(incoming_id, sales::KIND_INCOMING_VALIDATION_REPORT_XML)) {
        check.report_xml = *report;
        const auto reported = read_findings(*report);
        check.findings.insert(check.findings.end(), reported.begin(), reported.end());
    }
    check.report_html
        = stored_file(incoming_id, sales::KIND_INCOMING_VALIDATION_REPORT_HTML).value_or(fs::path());
    return check;
}

}
