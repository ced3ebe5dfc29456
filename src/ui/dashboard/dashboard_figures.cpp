#include "ui/dashboard/dashboard_figures.h"

#include "einvoice/xrechnung/kosit.h"
#include "finance/bank/allocations.h"
#include "finance/bank/transaction_list.h"
#include "finance/dunning/dunning_list.h"
#include "finance/dunning/dunning_settings.h"
#include "finance/incoming/receipts.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "parties/customers.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/related/series.h"
#include "sales/store/invoice_claims.h"
#include "sales/worth/document_list.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace orvedo::ui {

namespace {

using sales::ArchiveRow;
using sales::DocumentStatus;
using sales::DocumentType;
using Severity = DashboardTodo::Severity;

const Logger LOG("dashboard");

constexpr size_t RECENT_DOCUMENTS = 6;
constexpr int SERIES_SHOWN = 5;

bool is_in_month(const ArchiveRow& row, Date today)
{
    const auto date = parse_date(std::string_view(row.date).substr(0, 10));
    return date && date->year() == today.year() && date->month() == today.month();
}

std::span<const ArchiveRow> invoices_of(std::span<const ArchiveRow> documents)
{
    return documents.first(static_cast<size_t>(std::ranges::find_if(documents, [](const ArchiveRow& row) {
        return row.doc_type != DocumentType::INVOICE;
    }) - documents.begin()));
}

Decimal revenue_of_month(
    std::span<const ArchiveRow> documents, const sales::MoneyReceived& received, Date today)
{
    const auto invoices = invoices_of(documents);
    const auto worths = sales::read_invoice_worths(invoices, received).invoices;
    long long revenue = 0;
    for (size_t place = 0; place < invoices.size(); ++place)
        if (const auto& row = invoices[place];
            sales::is_issued(row.status) && row.currency == "EUR" && is_in_month(row, today))
            revenue += worths[place].revenue;
    return Decimal::from_cents(revenue);
}

// Invoices first.
std::vector<ArchiveRow> read_documents(const sales::SalesRepository& repository)
{
    auto documents = repository.list_documents_strict(DocumentType::INVOICE);
    for (const char* type : {DocumentType::OFFER, DocumentType::OC})
        std::ranges::move(repository.list_documents_strict(type), std::back_inserter(documents));
    return documents;
}

int count_unmatched(const database::SQLiteStore& store)
{
    const auto transactions = finance::list_transactions(store);
    return static_cast<int>(std::ranges::count_if(transactions, finance::waits_for_document));
}

struct ReceivedFigures {
    int unlinked = 0;
    int pending = 0;
    int without_xml = 0;
};

ReceivedFigures count_received(const database::SQLiteStore& store)
{
    ReceivedFigures figures;
    for (const auto& receipt : finance::read_receipts(store)) {
        figures.unlinked += receipt.is_in_books() && receipt.links == 0;
        if (receipt.is_einvoice() && receipt.gate.acceptance == einvoice::PENDING_ACCEPTANCE) {
            ++figures.pending;
            figures.without_xml += receipt.gate.validation == "NO_XML_ATTACHMENT";
        }
    }
    return figures;
}

template <class Read>
auto try_read(const char* what, Read read) -> std::optional<decltype(read())>
{
    try {
        return read();
    } catch (const std::exception& error) {
        LOG.warning("{} nicht lesbar: {}", what, error.what());
        return {};
    }
}

// What there is to do, and why. Nobody knows when the last confirmation cannot be read.
std::pair<std::optional<int>, std::string> judge_backup(const upkeep::BackupState& backup)
{
    if (!backup.path_configured)
        return {1, "Backup-Pfad fehlt oder ist ungültig"};
    if (!backup.days_since)
        return {backup.last_confirmed.empty() ? std::optional(1) : std::nullopt, "Backup-Bestätigung fehlt"};
    if (*backup.days_since >= 7)
        return {1, "Letzte Backup-Bestätigung älter als 7 Tage"};
    return {0, "Backup-Status OK"};
}

}

std::pair<std::string, std::string> month_so_far(Date today)
{
    return {to_iso(today.year() / today.month() / 1), to_iso(today)};
}

DocumentFigures count_documents(
    std::span<const ArchiveRow> documents, const sales::MoneyReceived& received, Date today)
{
    DocumentFigures figures;
    figures.revenue = revenue_of_month(documents, received, today);
    const auto [from, to] = month_so_far(today);
    for (const auto& row : documents) {
        const bool draft = row.status == DocumentStatus::DRAFT;
        const auto day = row.date.substr(0, from.size());
        figures.drafts += draft && from <= day && day <= to;
        if (row.doc_type == DocumentType::OFFER) {
            ++figures.offers;
            figures.draft_offers += draft;
        } else if (row.doc_type == DocumentType::INVOICE) {
            ++figures.invoices;
            figures.final_invoices += row.status == DocumentStatus::FINAL;
        }
    }
    figures.recent = sales::last_changed(documents, RECENT_DOCUMENTS);
    return figures;
}

BackupSettings read_backup_settings()
{
    SettingsStore settings(get_config_path());
    return {settings.get_gobd_backup_path(), settings.get_last_backup_confirmed()};
}

DashboardFigures read_dashboard_figures(const sales::SalesRepository* repository,
    const database::SQLiteStore* store, const BackupSettings& backup, Date today)
{
    DashboardFigures figures;
    figures.backup = upkeep::backup_state(backup.folder, backup.confirmed, std::chrono::system_clock::now());
    figures.validator_problem = einvoice::get_validator_info().problem;
    std::optional<std::vector<ArchiveRow>> documents;
    if (repository)
        documents = try_read("Dokumente", [&] { return read_documents(*repository); });
    if (documents)
        figures.documents = count_documents(*documents,
            store ? sales::read_money_received(*store, invoices_of(*documents)) : sales::MoneyReceived(),
            today);
    if (!store)
        return figures;
    figures.customers = try_read(
        "Kunden", [&] { return static_cast<int>(parties::Customers(*store).list_customer_names().size()); });
    figures.unmatched_payments = try_read("Bankumsätze", [&] { return count_unmatched(*store); });
    if (const auto received = try_read("Eingangsbelege", [&] { return count_received(*store); })) {
        figures.unlinked_receipts = received->unlinked;
        figures.pending_einvoices = received->pending;
        figures.einvoices_without_xml = received->without_xml;
    }
    if (documents)
        figures.dunning_candidates = try_read("Mahnliste", [&] {
            documents->resize(static_cast<size_t>(figures.documents->invoices));
            const auto days = finance::read_dunning_settings().days();
            return static_cast<int>(
                finance::list_dunning_items(*store, std::move(*documents), days, today).size());
        });
    figures.due_series
        = try_read("Serien", [&] { return sales::Series(*store).list_due_series_templates(SERIES_SHOWN); });
    return figures;
}

std::vector<DashboardTodo> build_todos(const DashboardFigures& figures)
{
    const auto [backup_due, backup_text] = judge_backup(figures.backup);
    std::vector<DashboardTodo> todos = {
        {TodoTarget::receipts, Severity::high, "Unverknüpfte Eingangsbelege",
            "Unverknüpfte Eingangsbelege prüfen", figures.unlinked_receipts},
        {TodoTarget::inbox, Severity::high, "E-Eingangsrechnungen prüfen",
            "Validierungsstatus prüfen und Übernahme ins Finanzsystem entscheiden",
            figures.pending_einvoices},
        {TodoTarget::inbox_without_xml,
            figures.einvoices_without_xml.value_or(0) > 0 ? Severity::high : Severity::low,
            "E-Eingänge ohne XML-Anhang",
            "Fehlender XML-Anhang fachlich klären (Nachforderung/Alternativprozess)",
            figures.einvoices_without_xml},
        {TodoTarget::matching, Severity::high, "Bank-Transaktionen ohne Beleg",
            "Bank-Feed auf unzugeordnete Buchungen prüfen", figures.unmatched_payments},
        {TodoTarget::drafts, Severity::medium, "Entwürfe im Zeitraum", "Entwürfe im Workflow finalisieren",
            figures.documents ? std::optional(figures.documents->drafts) : std::nullopt},
        {TodoTarget::backup, backup_due == 0 ? Severity::low : Severity::high, "GoBD Backup-Gate",
            backup_text, backup_due},
        {TodoTarget::dunning, Severity::medium, "Mahnlauf fällig / OP prüfen",
            "Mahnfälle prüfen und Mahnlauf starten", figures.dunning_candidates},
    };
    for (auto& todo : todos)
        if (!todo.count)
            todo.details = DashboardTodo::UNKNOWN;
    std::ranges::stable_sort(
        todos, {}, [](const DashboardTodo& todo) { return std::pair(todo.severity, todo.title); });
    return todos;
}

const char* severity_icon(Severity severity, const std::optional<int>& count)
{
    if (count == 0)
        return "⚪\uFE0F"; // else it is drawn as a letter
    return severity == Severity::high ? "🔴" : severity == Severity::medium ? "🟠" : "🔵";
}

std::string count_text(const std::optional<int>& count)
{
    return count ? std::to_string(*count) : "—";
}

std::string euro_text(const Decimal& amount)
{
    return format_money(amount.rounded().to_double()) + " €";
}

std::string month_name(Date date)
{
    constexpr std::array NAMES = {"Januar", "Februar", "März", "April", "Mai", "Juni", "Juli", "August",
        "September", "Oktober", "November", "Dezember"};
    return NAMES[unsigned(date.month()) - 1];
}

}
