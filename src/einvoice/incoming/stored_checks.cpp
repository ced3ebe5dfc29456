/*
 * Turns the check of a received file into an event of its document, and back. store_check first
 * keeps the XML and HTML reports as artifacts, then appends an event with the verdict, the report
 * paths and those findings that the kept report lacks. load_check takes the newest such event and
 * joins its findings with those of the report. meta_of and check_of are the two directions of one
 * format, so a key renamed in one must be renamed in the other.
 */
#include "einvoice/incoming/stored_checks.h"

#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/xrechnung/report.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "sales/files/artifact_store.h"

#include <algorithm>
#include <set>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr const char* VALIDATED = "validated";
constexpr const char* DOCUMENT_TYPE = "INCOMING";
constexpr const char* SOURCE = "zugferd_incoming_widget"; // as documents of earlier versions have it

// Where the report lies below the artifacts; colleagues have them elsewhere. Empty for a check without one.
std::string keep_report(const std::string& incoming_id, const char* kind, const fs::path& report)
{
    // A path that names no file counts as a check without this report, not as an error.
    if (!is_file(report))
        return {};
    const auto kept = sales::register_artifact(incoming_id, kind, DOCUMENT_TYPE, report);
    // Throwing here ends store_check before it appends the event, so no event is written for a
    // report that could not be kept.
    if (!kept.ok)
        throw std::runtime_error("Der Prüfbericht konnte nicht gespeichert werden: " + kept.error);
    return kept.rel_path;
}

// Faults that the kept report does not name: of the PDF file, or of an invoice for which there are no rules.
Json unreported_findings(const FileCheck& check, bool has_report)
{
    // Findings are matched by their rule alone. If the report names R1 and the check found R1 and
    // R2, only R2 goes into the event; without a kept report both do.
    std::set<std::string> reported;
    for (const auto& finding : has_report ? read_findings(check.report_xml) : Findings())
        reported.insert(finding.rule);
    auto findings = Json::array();
    for (const auto& finding : check.findings)
        if (!reported.contains(finding.rule))
            findings.push_back(to_json(finding));
    return findings;
}

Finding finding_of(const Json& record)
{
    const auto level = text_at(record, "level");
    // A level that is neither warning nor info becomes an error, so an unknown level never makes a
    // finding look milder.
    return {.severity = level == to_text(Severity::warning) ? Severity::warning
            : level == to_text(Severity::info)              ? Severity::info
                                                            : Severity::error,
        .rule = text_at(record, "code"),
        .place = text_at(record, "path"),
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
    // The validator key is written only in this branch, and check_of takes anything but "kosit"
    // there as the pack rules. It does not read the two counts back, since the findings themselves
    // are loaded.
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
    if (!check.attachment.empty()) {
        meta["attachment_name"] = check.attachment;
        meta["pdfa_message"] = check.pdfa_message;
        meta["pdfa_error_code"] = check.pdfa_error_code;
    }
    // Without veraPDF the invoice itself decides, and nothing is said here.
    if (check.pdfa_ok) {
        meta["pdfa_ok"] = *check.pdfa_ok;
        meta["pdfa_errors"] = check.pdfa_errors;
    }
    return meta;
}

FileCheck check_of(const Json& meta)
{
    // An event without validation_status falls back to status; meta_of writes the same value into
    // both.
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
        .failed_asserts = static_cast<int>(number_at(meta, "failed_asserts")),
        .attachment = text_at(meta, "attachment_name"),
        .pdfa_message = text_at(meta, "pdfa_message")};
    // meta_of writes this key only when there is a value. A missing key therefore leaves pdfa_ok
    // empty, which must stay distinct from false, the result of a check that failed.
    if (!is_missing(meta, "pdfa_ok"))
        check.pdfa_ok = flag_at(meta, "pdfa_ok");
    check.pdfa_error_code = text_at(meta, "pdfa_error_code");
    check.pdfa_errors = static_cast<int>(number_at(meta, "pdfa_errors"));
    // Older checks say how to install veraPDF, whatever it found.
    if (check.pdfa_ok && is_missing(meta, "pdfa_error_code"))
        check.pdfa_message.clear();
    std::ranges::transform(list_at(meta, "findings"), std::back_inserter(check.findings), finding_of);
    return check;
}

// The report that the event names; an older one may still lie there.
fs::path kept_report(const std::string& incoming_id, const char* kind, const Json& meta, const char* key)
{
    // An empty path in the event means that this check kept no report, so the artifact of an
    // earlier check must not pass for its own. An event without the key does not say so, and the
    // artifact is looked up.
    const bool has_none = !is_missing(meta, key) && text_at(meta, key).empty();
    const auto path = has_none ? std::nullopt : sales::resolve_artifact_path(incoming_id, kind);
    return path && is_file(*path) ? *path : fs::path();
}

fs::path own_report(const Json& meta, const char* key)
{
    // A path recorded on another computer may lead nowhere here; the result is then empty, as for
    // a check without this report.
    const auto path = to_path(text_at(meta, key));
    return is_own_path(path) && is_file(path) ? path : fs::path();
}

}

bool store_check(const database::SQLiteStore& store, const std::string& incoming_id, const FileCheck& check)
{
    IncomingDocuments documents(store);
    if (!check.has_verdict() || !documents.get_incoming_document(incoming_id))
        return false;
    auto meta = meta_of(check);
    // Where this is false, nothing is registered and both report paths stay empty. The event then
    // carries the findings in full, because unreported_findings has no report to rely on.
    const bool keeps_files = holds_files_of(store);
    const auto keep = [&](const char* kind, const fs::path& report) {
        return keeps_files ? keep_report(incoming_id, kind, report) : std::string();
    };
    const auto report = keep(sales::KIND_INCOMING_VALIDATION_REPORT_XML, check.report_xml);
    meta["report_path"] = report;
    meta["report_html_path"] = keep(sales::KIND_INCOMING_VALIDATION_REPORT_HTML, check.report_html);
    if (check.rules == Rules::pack) {
        // The summary is the kept XML report itself, looked up again by its kind; without one the
        // key holds an empty text.
        const auto summary = report.empty()
            ? std::nullopt
            : sales::resolve_artifact_path(incoming_id, sales::KIND_INCOMING_VALIDATION_REPORT_XML);
        meta["report_summary_path"] = summary ? from_path(*summary) : "";
    }
    // These stay among the logs of the computer that has checked.
    meta["report_svrl_path"] = from_path(check.svrl);
    meta["report_pdfa_path"] = from_path(check.report_pdfa);
    // This has to wait until the reports are kept: only then is it known whether load_check can
    // read findings from there.
    if (auto findings = unreported_findings(check, !report.empty()); !findings.empty())
        meta["findings"] = std::move(findings);
    documents.append_incoming_document_event(incoming_id, VALIDATED, meta);
    return true;
}

std::optional<FileCheck> load_check(const database::SQLiteStore& store, const std::string& incoming_id)
{
    const auto events = IncomingDocuments(store).list_incoming_document_events(incoming_id, {VALIDATED}, 1);
    if (events.empty())
        return std::nullopt;
    const auto& meta = get(events.front(), "meta");
    auto check = check_of(meta);
    check.report_xml
        = kept_report(incoming_id, sales::KIND_INCOMING_VALIDATION_REPORT_XML, meta, "report_path");
    check.report_html
        = kept_report(incoming_id, sales::KIND_INCOMING_VALIDATION_REPORT_HTML, meta, "report_html_path");
    check.svrl = own_report(meta, "report_svrl_path");
    check.report_pdfa = own_report(meta, "report_pdfa_path");
    // The event holds only what the report lacked, so both lists are needed. If the report file is
    // gone, the findings of the event are all that remains.
    if (!check.report_xml.empty())
        std::ranges::copy(read_findings(check.report_xml), std::back_inserter(check.findings));
    return check;
}

}
