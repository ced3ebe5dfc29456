/*
 * Answers which statuses a sales document may take, what may be done with it in each, and which
 * follow-up documents it may produce. The answers come from constant tables and a few fixed rules;
 * nothing here changes a document. Most entry points first bring type and status into their
 * standard spelling and then look them up. Checks return a result with a German message for the
 * user instead of throwing, and the caller has to act on it.
 */
#include "sales/document/lifecycle.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("document_lifecycle");

using Type = DocumentType;
using Status = DocumentStatus;
using Statuses = std::vector<std::string>;

struct TypeRow {
    std::string type;
    Statuses statuses;
};

// Tells which statuses exist for a type, not which may follow each other;
// get_allowed_target_statuses narrows that down. Invoices have no sent or canceled status here, so
// such a target is refused for them.
const std::vector<TypeRow>& allowed_statuses()
{
    static const std::vector<TypeRow> ROWS = {
        {Type::OFFER,
            {Status::DRAFT, Status::FINAL, Status::SENT, Status::ACCEPTED, Status::DECLINED, Status::CANCELED,
                Status::ARCHIVED}},
        {Type::OC,
            {Status::DRAFT, Status::FINAL, Status::SENT, Status::CONFIRMED, Status::CANCELED,
                Status::ARCHIVED}},
        {Type::INVOICE, {Status::DRAFT, Status::FINAL, Status::ARCHIVED}},
    };
    return ROWS;
}

using StatusRow = std::pair<std::string, StatusInfo>;

// Holds what is shown for a status and whether it locks the document. The transitions listed here
// are checked and counted by validate_lifecycle_matrix, but get_allowed_target_statuses does not
// read them: a changed row alone does not permit a new transition. The table is static because
// find_status hands out pointers into it.
const std::vector<StatusRow>& status_matrix()
{
    static const std::vector<StatusRow> ROWS = {
        {Status::DRAFT,
            {"🟡 Entwurf", "#FF9800", "Dokument wird bearbeitet und kann geändert werden",
                {Status::FINAL, Status::ARCHIVED}, {"edit", "save", "delete", "finalize", "archive"},
                "ENTWURF", false}},
        {Status::FINAL,
            {"🟢 Final", "#4CAF50", "Dokument ist fertiggestellt und kann für Workflows verwendet werden",
                {Status::ARCHIVED}, {"view", "copy", "archive", "create_from"}, "", true}},
        {Status::ARCHIVED,
            {"🔒 Archiviert", "#9E9E9E", "Dokument ist archiviert und schreibgeschützt (read-only)", {},
                {"view", "copy"}, "ARCHIVIERT", true}},
        {Status::SENT,
            {"📨 Versendet", "#2196F3", "Dokument wurde versendet/zugestellt", {Status::ARCHIVED},
                {"view", "copy", "archive"}, "", true}},
        {Status::CANCELED,
            {"❌ Storniert", "#F44336", "Dokument wurde storniert/zurückgezogen", {Status::ARCHIVED},
                {"view", "copy"}, "STORNIERT", true}},
    };
    return ROWS;
}

struct WorkflowRule {
    std::string source_type;
    std::string source_status;
    std::vector<std::string> can_create;
    // The status the new document starts with, handed to the caller when a transformation is
    // allowed.
    std::string target_status;
    std::string source_status_after;
    std::map<std::string, std::string> business_rules;
    // Described only: what a source must hold is checked before it becomes final.
    std::vector<std::string> required_fields;
    std::vector<std::string> validation_rules;
};

// One row per pair of type and status, as find_rule takes the first match. The invoice row creates
// nothing, yet it is needed: with it, a final invoice is refused for its target and not for a
// missing rule.
const std::vector<WorkflowRule>& workflow_rules()
{
    static const std::vector<WorkflowRule> RULES = {
        {Type::OFFER, Status::FINAL, {Type::OC, Type::INVOICE}, Status::DRAFT, Status::FINAL,
            {{"offer_to_oc", "Auftragsbestätigung aus Angebot erstellen"},
                {"offer_to_invoice", "Direkte Rechnungserstellung aus Angebot"}},
            {"customer", "positions", "total_amount"},
            {"positions_not_empty", "customer_valid", "amount_positive"}},
        {Type::OC, Status::FINAL, {Type::INVOICE}, Status::DRAFT, Status::FINAL,
            {{"oc_to_invoice", "Rechnung aus Auftragsbestätigung erstellen"}},
            {"customer", "positions", "delivery_date", "total_amount"},
            {"positions_not_empty", "delivery_date_valid", "customer_valid"}},
        {Type::INVOICE, Status::FINAL, {}, "", Status::FINAL,
            {{"end_of_chain", "Rechnungen sind der Endpunkt der Dokumentenkette"}},
            {"customer", "positions", "due_date", "total_amount"},
            {"positions_not_empty", "due_date_future", "tax_calculation_valid"}},
    };
    return RULES;
}

// These statuses stand for a final document when a follow-up document is made.
struct FinalEquivalent {
    const char* type;
    const char* status;
};

// Invoices have no entry, and a draft, declined, canceled or archived document does not stand for
// a final one either.
constexpr FinalEquivalent FINAL_EQUIVALENTS[] = {
    {Type::OFFER, Status::SENT},
    {Type::OFFER, Status::ACCEPTED},
    {Type::OFFER, Status::CONFIRMED},
    {Type::OC, Status::SENT},
    {Type::OC, Status::CONFIRMED},
};

// The names must be in capitals, since normalize_doc_type compares them after converting its
// input: " Angebot " is found as "ANGEBOT".
constexpr std::pair<const char*, const char*> TYPE_NAMES[] = {
    {"RECHNUNG", Type::INVOICE},
    {"ANGEBOT", Type::OFFER},
    {"ORDER_CONFIRMATION", Type::OC},
    {"ORDER_CONFIRMATIONS", Type::OC},
    {"ORDERCONFIRMATION", Type::OC},
    {"ORDERCONFIRMATIONS", Type::OC},
    {"ORDER CONFIRMATION", Type::OC},
};

// What normalize_status accepts. This list is wider than the status matrix, which has rows for
// five of these eight, so a status accepted here may still have no StatusInfo.
constexpr const char* ALL_STATUSES[] = {Status::DRAFT, Status::FINAL, Status::ARCHIVED, Status::SENT,
    Status::CONFIRMED, Status::ACCEPTED, Status::DECLINED, Status::CANCELED};

// For a list of C strings the value has to be a std::string or a std::string_view; two plain
// pointers would be compared by address and not by text.
template <class List, class Value>
bool contains(const List& list, const Value& value)
{
    return std::find(std::begin(list), std::end(list), value) != std::end(list);
}

// Expects the exact key and returns null for a status without a row, so callers must test the
// result.
const StatusInfo* find_status(const std::string& status)
{
    for (const auto& [key, info] : status_matrix())
        if (key == status)
            return &info;
    return nullptr;
}

const WorkflowRule* find_rule(const std::string& type, const std::string& status)
{
    const bool stands_for_final = std::ranges::any_of(
        FINAL_EQUIVALENTS, [&](const auto& entry) { return type == entry.type && status == entry.status; });
    // A sent order confirmation is thus looked up as a final one and may become an invoice,
    // without a row of its own in the rules.
    const std::string key_status = stands_for_final ? Status::FINAL : status;
    for (const auto& rule : workflow_rules())
        if (rule.source_type == type && rule.source_status == key_status)
            return &rule;
    return nullptr;
}

// Whatever is neither an offer nor an order confirmation is called an invoice, so the type has to
// be checked before.
const char* plural(const std::string& type)
{
    if (type == Type::OFFER)
        return "Angebote";
    return type == Type::OC ? "Auftragsbestätigungen" : "Rechnungen";
}

// The text starts with a blank because the caller appends it directly to a finished sentence.
const char* way_out(const std::string& type, const std::string& status)
{
    return type == Type::INVOICE && status == Status::FINAL
        ? " Eine finale Rechnung wird durch eine Stornorechnung oder Korrekturrechnung geändert."
        : "";
}

LifecycleCheckResult refused(std::string reason)
{
    return {false, std::move(reason), {}, {}};
}

}

// An empty type counts as an invoice, which brings the strictest rules. An unknown one comes back
// in capitals and is not rejected, so callers that need a known type must check it themselves.
std::string normalize_doc_type(std::string_view value)
{
    auto type = to_upper(trimmed(value));
    if (type.empty())
        return Type::INVOICE;
    for (const auto& [name, key] : TYPE_NAMES)
        if (type == name)
            return key;
    return type;
}

// The result is one of the entries of ALL_STATUSES whatever comes in. Empty input becomes a draft
// silently, an unknown word becomes one with a warning in the log.
std::string normalize_status(std::string_view value)
{
    if (value.empty())
        return Status::DRAFT;
    if (contains(ALL_STATUSES, value))
        return std::string(value);
    auto status = trimmed(to_upper(value));
    if (contains(ALL_STATUSES, status))
        return status;
    // The British spelling is mapped before the fallback; otherwise a canceled document would
    // count as a draft.
    if (status == "CANCELLED")
        return Status::CANCELED;
    LOG.warning("Unbekannter Status '{}', normalisiere auf DRAFT", status);
    return Status::DRAFT;
}

// Compares the status as given, without normalize_status, so the caller has to pass the standard
// spelling.
bool is_issued(std::string_view status)
{
    return status == Status::FINAL || status == Status::SENT || status == Status::ARCHIVED;
}

// The type plays no part. As the matrix stands, a draft is the one status that is not immutable,
// and a status without a row cannot be edited.
bool can_edit(std::string_view, std::string_view status)
{
    const auto* info = find_status(normalize_status(status));
    return info && !info->immutable;
}

bool can_delete(std::string_view doc_type, std::string_view status)
{
    const auto key = normalize_status(status);
    // Drafts of every type may go, final documents only if they are not invoices. Since an empty
    // type is normalized to an invoice, a final document without a type is kept.
    return key == Status::DRAFT || (key == Status::FINAL && normalize_doc_type(doc_type) != Type::INVOICE);
}

std::string get_export_policy(std::string_view doc_type, std::string_view status)
{
    const auto key = normalize_status(status);
    // The type is tested first, so an unknown one gets "soft" even when the document is final or
    // archived.
    if (!contains(get_all_document_types(), normalize_doc_type(doc_type)))
        return "soft";
    if (key == Status::FINAL || key == Status::SENT)
        return "hard";
    return key == Status::ARCHIVED ? "none" : "soft";
}

std::vector<std::string> get_all_statuses()
{
    Statuses statuses;
    for (const auto& row : status_matrix())
        statuses.push_back(row.first);
    return statuses;
}

std::vector<std::string> get_all_document_types()
{
    return {Type::OFFER, Type::OC, Type::INVOICE};
}

// Records a change and does not prevent it: a forbidden transition still yields an entry, with
// transition_valid set to false. The statuses are written as passed in, while the check works on
// their normalized form.
Json create_status_transition_log(const std::string& doc_type, const std::string& doc_id,
    const std::string& old_status, const std::string& new_status, const std::string& user)
{
    const auto check = DocumentLifecycleManager::validate_status_transition(doc_type, old_status, new_status);
    return {{"timestamp", local_now_iso()}, {"event", "status_transition"}, {"document_type", doc_type},
        {"document_id", doc_id}, {"old_status", old_status}, {"new_status", new_status},
        {"user", user.empty() ? "system" : user}, {"transition_valid", check.allowed}};
}

// Tests the tables against each other and collects every error instead of stopping at the first.
// With the present rows it counts 5 statuses, 5 transitions (2 from draft, 1 each from final, sent
// and canceled), 3 rules and 3 types.
LifecycleMatrixCheck validate_lifecycle_matrix()
{
    LifecycleMatrixCheck check;
    const auto statuses = get_all_statuses();
    const auto types = get_all_document_types();
    for (const auto& [status, info] : status_matrix()) {
        for (const auto& target : info.allowed_transitions)
            if (!contains(statuses, target))
                check.errors.push_back(
                    fmt::format("Status {}: Unbekannter Transition-Ziel: {}", status, target));
        check.total_transitions += info.allowed_transitions.size();
    }
    for (const auto& rule : workflow_rules()) {
        if (!contains(types, rule.source_type))
            check.errors.push_back("Workflow-Matrix: Unbekannter Dokumenttyp: " + rule.source_type);
        if (!contains(statuses, rule.source_status))
            check.errors.push_back("Workflow-Matrix: Unbekannter Status: " + rule.source_status);
        for (const auto& target : rule.can_create)
            if (!contains(types, target))
                check.errors.push_back("Workflow-Matrix: Unbekannter Zieltyp: " + target);
    }
    check.total_statuses = statuses.size();
    check.workflow_rules = workflow_rules().size();
    check.document_types = types.size();
    return check;
}

std::vector<std::string> DocumentLifecycleManager::get_allowed_status_values(std::string_view doc_type)
{
    const auto type = normalize_doc_type(doc_type);
    for (const auto& row : allowed_statuses())
        if (row.type == type)
            return row.statuses;
    // A type without a row gets the statuses of the matrix; validate_status_transition refuses
    // such a type before it asks.
    return get_all_statuses();
}

std::vector<std::string> DocumentLifecycleManager::get_allowed_target_statuses(
    std::string_view doc_type, std::string_view current_status)
{
    const auto current = normalize_status(current_status);
    // Archived is the end for every type, so this comes before the rules by type.
    if (current == Status::ARCHIVED)
        return {};
    // Invoices only move forward: a draft becomes final or archived, a final one archived, and
    // nothing leads back to draft.
    if (normalize_doc_type(doc_type) == Type::INVOICE) {
        if (current == Status::DRAFT)
            return {Status::FINAL, Status::ARCHIVED};
        return current == Status::FINAL ? Statuses{Status::ARCHIVED} : Statuses{};
    }
    auto targets = get_allowed_status_values(doc_type);
    // Offers and order confirmations may move freely among their statuses, also back to draft. A
    // sent order confirmation has five targets left of six; setting the same status again is no
    // transition and is refused.
    std::erase(targets, current);
    return targets;
}

LifecycleCheckResult DocumentLifecycleManager::validate_status_transition(
    std::string_view doc_type, std::string_view current_status, std::string_view target_status)
{
    const auto type = normalize_doc_type(doc_type);
    const auto current = normalize_status(current_status);
    const auto target = normalize_status(target_status);
    // The checks go from general to specific so that each message fits. Setting a final invoice to
    // draft passes the first two, since invoices do have drafts, and fails the third, which adds
    // the hint from way_out.
    if (!contains(get_all_document_types(), type))
        return refused(fmt::format("Unbekannter Dokumenttyp: {}", doc_type));
    if (!contains(get_allowed_status_values(type), target))
        return refused(
            fmt::format("Den Status „{}“ gibt es für {} nicht.", get_status_label(target), plural(type)));
    if (!contains(get_allowed_target_statuses(type, current), target))
        return refused(fmt::format("{} mit dem Status „{}“ können nicht auf „{}“ gesetzt werden.{}",
            plural(type), get_status_label(current), get_status_label(target), way_out(type, current)));
    return {true, fmt::format("Transition {} -> {} erlaubt", current, target), {}, {}};
}

// An accepted offer finds the rule for final offers and may become an invoice; an order
// confirmation finds its rule too, but an offer is not among its targets. Only on success does the
// result carry the starting status and the business rules.
LifecycleCheckResult DocumentLifecycleManager::validate_workflow_transformation(
    std::string_view source_type, std::string_view source_status, std::string_view target_type)
{
    const auto type = normalize_doc_type(source_type);
    const auto status = normalize_status(source_status);
    const auto target = normalize_doc_type(target_type);
    const auto* rule = find_rule(type, status);
    if (!rule)
        return refused(fmt::format("Keine Workflow-Regel für {}({})", type, status));
    if (!contains(rule->can_create, target))
        return refused(fmt::format("{}({}) kann nicht in {} transformiert werden", type, status, target));
    return {true, fmt::format("Workflow {}({}) -> {} erlaubt", type, status, target), rule->target_status,
        rule->business_rules};
}

std::vector<std::string> DocumentLifecycleManager::get_workflow_targets(
    std::string_view doc_type, std::string_view status)
{
    const auto* rule = find_rule(normalize_doc_type(doc_type), normalize_status(status));
    // An empty list can mean two things: no rule applies, as for a draft, or the chain ends, as
    // for a final invoice.
    return rule ? rule->can_create : std::vector<std::string>();
}

bool DocumentLifecycleManager::can_export_as_pdf(std::string_view, std::string_view status)
{
    const auto key = normalize_status(status);
    return key == Status::DRAFT || key == Status::FINAL || key == Status::SENT || key == Status::ARCHIVED;
}

LifecycleCheckResult DocumentLifecycleManager::validate_pdf_export(const Json& snapshot)
{
    // A block that is set must be an object before the paths below look into it. An unset one
    // passes here and is left to the checks that follow, which report the first gap only.
    for (const auto* block : {"meta", "doc", "buyer"})
        if (const auto& value = get(snapshot, block); !is_unset(value) && !value.is_object())
            return refused(fmt::format("Validierung fehlgeschlagen: {} ist kein Datensatz", block));
    if (!flag_at(snapshot, "meta.doc_type"))
        return refused("Dokumenttyp fehlt");
    if (!flag_at(snapshot, "doc"))
        return refused("Dokument-Daten fehlen");
    if (!flag_at(snapshot, "lines"))
        return refused("Keine Positionen vorhanden");
    if (!flag_at(snapshot, "buyer.name"))
        return refused("Kunde fehlt");
    return {true, "PDF-Export-Validierung erfolgreich", {}, {}};
}

StatusInfo DocumentLifecycleManager::get_status_display_info(const std::string& status)
{
    // Looks up the status as given, without normalizing it. One without a row gets a grey entry
    // with its own name as the label, so the caller has something to show.
    if (const auto* info = find_status(status))
        return *info;
    return {status, "#666666", "Unbekannter Status", {}, {}, {}, false};
}

}
