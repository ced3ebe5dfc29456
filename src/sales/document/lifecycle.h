#pragma once

#include "foundation/json.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

// Which types and statuses of documents exist, and what each status allows.
namespace orvedo::sales {

struct DocumentType {
    static constexpr const char* OFFER = "OFFER";
    static constexpr const char* OC = "OC";
    static constexpr const char* INVOICE = "INVOICE";
};

struct DocumentStatus {
    static constexpr const char* DRAFT = "DRAFT";
    static constexpr const char* FINAL = "FINAL";
    static constexpr const char* ARCHIVED = "ARCHIVED";
    static constexpr const char* SENT = "SENT";
    static constexpr const char* CONFIRMED = "CONFIRMED"; // order confirmations
    static constexpr const char* ACCEPTED = "ACCEPTED"; // offers
    static constexpr const char* DECLINED = "DECLINED"; // offers
    static constexpr const char* CANCELED = "CANCELED";
};

struct LifecycleCheckResult {
    bool allowed = false;
    std::string reason; // German
    // Only for an allowed conversion: the status of the new document, and what the rule does.
    std::string target_status;
    std::map<std::string, std::string> business_rules;
};

struct StatusInfo {
    std::string display_name; // an emoji, a blank and the German word
    std::string color;
    std::string description;
    std::vector<std::string> allowed_transitions;
    std::vector<std::string> ui_actions;
    std::string pdf_watermark;
    bool immutable = false;
};

struct LifecycleMatrixCheck {
    std::vector<std::string> errors;
    size_t total_statuses = 0;
    size_t total_transitions = 0;
    size_t workflow_rules = 0;
    size_t document_types = 0;

    bool valid() const { return errors.empty(); }
};

// "Rechnung", "angebot", "order_confirmation" and the like as a type; an unknown text in upper case as it is.
std::string normalize_doc_type(std::string_view value);
// An unknown status counts as DRAFT and is logged.
std::string normalize_status(std::string_view value);

// Of an invoice: sent to the customer, whatever became of it since.
bool is_issued(std::string_view status);
bool can_edit(std::string_view doc_type, std::string_view status);
bool can_delete(std::string_view doc_type, std::string_view status);

// How strict the checks before an export are: "soft", "hard" or "none".
std::string get_export_policy(std::string_view doc_type, std::string_view status);

std::vector<std::string> get_all_statuses();
std::vector<std::string> get_all_document_types();

// The rules for changing a status and for making one document from another.
class DocumentLifecycleManager {
public:
    // In the order of choice lists; the first is the status of a new document.
    static std::vector<std::string> get_allowed_status_values(std::string_view doc_type);
    static std::vector<std::string> get_allowed_target_statuses(
        std::string_view doc_type, std::string_view current_status);
    static LifecycleCheckResult validate_status_transition(
        std::string_view doc_type, std::string_view current_status, std::string_view target_status);

    static LifecycleCheckResult validate_workflow_transformation(
        std::string_view source_type, std::string_view source_status, std::string_view target_type);

    static bool can_export_as_pdf(std::string_view doc_type, std::string_view status);
    static LifecycleCheckResult validate_pdf_export(const Json& snapshot);

    // The status exactly as it is written; any other text gets a neutral record with that text as name.
    static StatusInfo get_status_display_info(const std::string& status);

    // Called by nothing yet.
    static std::vector<std::string> get_workflow_targets(std::string_view doc_type, std::string_view status);
};

// Called by nothing yet.
// Copies and templates are new documents: always allowed.
constexpr bool can_duplicate(std::string_view, std::string_view)
{
    return true;
}
constexpr bool can_load_as_template(std::string_view, std::string_view)
{
    return true;
}
Json create_status_transition_log(const std::string& doc_type, const std::string& doc_id,
    const std::string& old_status, const std::string& new_status, const std::string& user = {});
LifecycleMatrixCheck validate_lifecycle_matrix();

}
