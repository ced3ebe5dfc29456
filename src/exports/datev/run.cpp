/*
 * Carries out a DATEV run: picks the invoices of a period, turns them and the dunning fees into
 * booking rows, writes the files and records the outcome. The constructor does all the reading and
 * mapping; export_datev_extf700 then writes the files and calls complete, which registers, logs
 * and protocols the run in that order. Problems in the data gather in result_ as blockers or
 * warnings. Invoices that cannot be booked wait in refused_ until the others have been read, so
 * that the user is asked once. A blocked run is recorded too.
 */
#include "exports/datev/run.h"

#include "database/failure_text.h"
#include "exports/datev/batch_writer.h"
#include "exports/datev/invoice_data.h"
#include "exports/runs/export_period.h"
#include "exports/runs/listed_documents.h"
#include "exports/runs/protocol.h"
#include "finance/dunning/stored_letters.h"
#include "foundation/files/file_copy.h"
#include "foundation/hash.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "parties/companies.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::exports {

namespace {

namespace fs = std::filesystem;

// write_protocol finds the invoices that were left out by this code, so their warnings must carry
// it.
constexpr const char* LEFT_OUT = "DATEV_INVOICE_LEFT_OUT";
constexpr const char* EXPORTED_AGAIN = "DATEV_EXPORTED_AGAIN";
constexpr const char* FORGOTTEN = "DATEV_INVOICES_FORGOTTEN";
constexpr size_t MOST_ROWS = 99'999; // that the format takes in one file

Date first_of_month(Date day)
{
    return day.year() / day.month() / std::chrono::day(1);
}

void append(std::vector<DatevIssue>& issues, std::vector<DatevIssue> more)
{
    std::ranges::move(more, std::back_inserter(issues));
}

// Keeps messages short: 12 names become the first 10 and "… und 2 weitere", while 10 names stay as
// they are.
std::vector<std::string> first_few(std::vector<std::string> names)
{
    constexpr size_t NAMED = 10;
    if (names.size() > NAMED) {
        const auto others = names.size() - NAMED;
        names.resize(NAMED);
        names.push_back(fmt::format("… und {} weitere", others));
    }
    return names;
}

// Anything else is mended in the settings or with the customer, and must not be left out.
bool lies_in_invoice(const DatevIssue& issue)
{
    // The prefix of the field path decides: "invoice.date" lies in the invoice,
    // "customer.datev_debtor_number" and "datev.extf700.client_number" do not. An issue without a
    // field path does not either, so it stops the run.
    return issue.field_path.starts_with("invoice") || issue.field_path.starts_with("snapshot");
}

// The tax on a down payment goes by its payment, a change of an invoice by its own date.
bool belongs_to_last_year(const DatevInvoiceData& invoice)
{
    // Served until 30 December 2024 and invoiced on 8 January 2025 gives true. Credits and
    // invoices over zero give false, and so do small businesses. `invoice_date` is read without a
    // check, so it must be set when there is a day of service.
    const auto& amounts = invoice.booked.amounts;
    return (amounts.variant == "STANDARD" || amounts.variant == "FINAL_INVOICE") && invoice.served_until
        && invoice.served_until->year() < invoice.invoice_date->year() && amounts.total > Decimal()
        && !amounts.is_small_business;
}

// As the warnings name it; empty with VAT.
std::string reason_without_vat(const BookedAmounts& amounts, const RateAmount& amount)
{
    // Tested first, so that each amount of a small business gets the same reason, whatever its own
    // mark says.
    if (amounts.is_small_business)
        return "§ 19";
    if (amount.untaxed.empty())
        return {};
    return text_or(untaxed_as(amount), amount.untaxed == "Z" ? "Nullsteuersatz" : "steuerfrei im Inland");
}

fs::path history_folder(const ExportResult& result)
{
    return get_exports_root() / "datev_history" / to_path(result.export_id);
}

// Both or none: the old ones belong together, too.
void write_files(const DatevFileNames& names, const std::string& master_data, const std::string& bookings)
{
    // The two files cannot be replaced in one step, so the old master data is copied aside before
    // anything changes. If the bookings then fail, the old master data comes back.
    std::error_code ignored;
    const bool has_former = is_file(names.master_data);
    auto former = names.master_data;
    former += ".former";
    if (has_former)
        copy_file_atomic(names.master_data, former);
    platform::write_file_atomic(names.master_data, master_data);
    try {
        platform::write_file_atomic(names.bookings, bookings);
    } catch (...) {
        if (has_former)
            platform::replace_file(former, names.master_data);
        else
            fs::remove(names.master_data, ignored);
        // The caller must still learn of the failure: it turns it into a blocker.
        throw;
    }
    // The copy goes only after both new files stand. A failure to remove it is ignored, as the
    // export itself has succeeded.
    fs::remove(former, ignored);
}

}

// Leaves the run either blocked or ready to be written, so callers must ask is_blocked before they
// render. The order matters: cheap checks of period and settings, then reading, then the size, and
// debtor accounts are stored last.
DatevExport::DatevExport(const ExportJob& job, DatevRunOptions options)
    : job_(job), options_(std::move(options)), settings_(job.source.settings),
      layout_(find_booking_layout(options_.layout_profile))
{
    constexpr size_t RANDOM_BYTES = 4;
    result_.export_id = new_export_id("datev", RANDOM_BYTES);
    result_.batch_id = new_export_id("batch", RANDOM_BYTES);
    result_.created_at = local_now_iso();
    result_.mode = options_.only_new ? "DELTA" : "FULL";
    result_.layout_profile = layout_.profile;
    result_.encoding_mode = settings_.encoding_mode;
    result_.mandant_id = job.company_id;
    result_.mandant_label = options_.mandant_label;
    result_.settings_block = settings_.block;
    // Asked once, so that both defaults rest on the same day even around midnight. Without a given
    // period, a run on 17 March covers 1 to 17 March.
    const auto now = today();
    result_.date_from = job.period.first.value_or(first_of_month(now));
    result_.date_to = job.period.last.value_or(now);

    check_period();
    // A run that does not book needs no DATEV settings and is not stopped by them.
    if (options_.books) {
        auto preflight = preflight_datev_extf700_settings(job.source.settings);
        append(result_.blockers, std::move(preflight.blockers));
        append(result_.warnings, std::move(preflight.warnings));
    }
    // From here on files_, company_ and debtors_ are unset. The methods that dereference them must
    // not be called on such a run.
    if (is_blocked())
        return;
    files_.emplace(job.source);
    company_.emplace(job);
    if (options_.books)
        debtors_.emplace(job, settings_);
    read_invoices();
    check_size();
    // Accounts given out in this run are stored only once nothing blocks it, so a refused run
    // gives no customer a number. Should storing fail, its issues block the run before a file is
    // written.
    if (options_.books && !is_blocked()) {
        append(result_.blockers, debtors_->store());
        result_.debtor_assignments = debtors_->assignments();
    }
}

// Only notes the reason and does not stop the caller, so one run can report several blockers
// together.
void DatevExport::block(const char* code, const std::string& message, const char* field_path)
{
    result_.blockers.push_back({code, message, field_path});
}

void DatevExport::warn(
    const char* code, const std::string& message, const char* field_path, Audience audience)
{
    result_.warnings.push_back({code, message, field_path, audience});
}

// From 15.12.2024 to 10.01.2025 the message proposes 15.12.2024 to 31.12.2024 and 01.01.2025 to
// 10.01.2025. A run without bookings may cross the turn of the year.
void DatevExport::check_period()
{
    const auto& [from, to] = std::pair(result_.date_from, result_.date_to);
    if (to < from)
        block("DATEV_PERIOD_INVALID", "date_from liegt nach date_to.", "date_from");
    else if (options_.books && from.year() != to.year())
        block("DATEV_PERIOD_TWO_YEARS",
            fmt::format("Ein Buchungsstapel kennt nur ein Kalenderjahr. Bitte zwei Läufe starten: {} bis "
                        "31.12.{} und 01.01.{} bis {}.",
                to_german(from), static_cast<int>(from.year()), static_cast<int>(to.year()), to_german(to)),
            "date_range");
}

void DatevExport::read_invoices()
{
    const auto all = list_invoices(job_.source);
    // Stays empty for a run that does not book: such a run registers no documents, and
    // choose_invoices then leaves none out as already exported.
    const auto exported
        = options_.books ? read_exported_documents(job_.source) : std::unordered_set<std::string>();
    const auto ids = choose_invoices(all, exported);
    BookedInvoices invoices(job_, all);
    invoices.read(ids, [&](const std::string& id, const Json& snapshot, BookedInvoice& booked) {
        auto invoice = read_datev_invoice(id, snapshot, std::move(booked), *files_);
        accept(invoice);
    });
    if (!of_no_company_.empty())
        warn("DATEV_MANDANT_ID_MISSING",
            fmt::format(
                "Rechnungen im Zeitraum, die zu keiner gespeicherten Firma gehören: {} ({}). Sie fehlen im "
                "Export. Bitte ihre Firma unter deren damaligem Namen anlegen oder bei „Firma“ „Alle“ "
                "wählen.",
                of_no_company_.size(), join(first_few(of_no_company_), ", ")),
            "doc.mandant_id");
    // What follows concerns bookings and needs debtors_, which is set only for runs that book.
    if (!options_.books)
        return;
    // Must come after the last invoice has been read, and before the fees: a "no" from the user
    // blocks the run, and then no fee is looked at.
    leave_out_refused();
    if (!served_last_year_.empty())
        warn("DATEV_SERVED_LAST_YEAR",
            fmt::format("Rechnungen über Leistungen des Vorjahres: {} ({}). Gebucht sind sie zum "
                        "Rechnungsdatum. Umsatz und Umsatzsteuer können ins alte Jahr gehören: Bitte sagen "
                        "Sie es Ihrem Steuerberater.",
                served_last_year_.size(), join(first_few(served_last_year_), ", ")),
            "invoice.service_date");
    warn_of_double_bookings(exported);
    warn_of_one_account_for_all();
    warn_of_forgotten_invoices(invoices, all, exported);
    if (settings_.export_dunning && !is_blocked())
        add_dunning_fees(exported);
}

// The ids of those that this run asks for. What stays out by its status or date is named.
std::vector<std::string> DatevExport::choose_invoices(
    std::span<const sales::ArchiveRow> all, const std::unordered_set<std::string>& exported)
{
    const Period period{result_.date_from, result_.date_to};
    std::vector<std::string> ids;
    std::vector<std::string> of_no_day;
    for (const auto& row : all) {
        const bool is_exportable = std::ranges::count(options_.allowed_statuses, row.status) > 0;
        // Without a readable day the invoice lies in no period and would drop out unnoticed, so
        // each run names it. Invoices known to belong to another company are not mentioned.
        if (is_exportable && iso_day(row.date).empty()
            && (company_->takes(row.id) || company_->knows_no_company_of(row.id)))
            of_no_day.push_back(row.number);
        if (!is_in_period(period, row.date) || (options_.only_new && exported.contains(row.id)))
            continue;
        // The company is not checked here: accept counts the invoices of other companies and names
        // those that belong to none.
        if (is_exportable)
            ids.push_back(row.id);
        else if (company_->takes(row.id))
            warn("DATEV_INVOICE_STATUS_SKIPPED",
                row.number + ": Status " + row.status + " ist nicht exportfähig.", "invoice.status",
                Audience::report);
    }
    if (!of_no_day.empty())
        warn("DATEV_INVOICE_DATE_UNREADABLE",
            fmt::format(
                "Rechnungen, deren Datum nicht lesbar ist: {} ({}). Sie fehlen in jedem Export. Bitte "
                "geben Sie sie Ihrem Steuerberater als Beleg.",
                of_no_day.size(), join(first_few(of_no_day), ", ")),
            "invoice.date");
    return ids;
}

void DatevExport::warn_of_double_bookings(const std::unordered_set<std::string>& exported)
{
    // Two labels are enough for this warning; sellers_ holds each label once, and only of invoices
    // that were accepted.
    if (sellers_.size() > 1)
        warn("DATEV_SEVERAL_COMPANIES",
            "Der Stapel enthält Rechnungen mehrerer Firmen (" + join(sellers_, ", ")
                + "). Wenn jede eigene Bücher führt, bitte im DATEV-Bereich eine Firma wählen.",
            "mandant_id");
    // Goes by the stored companies, not by those in the batch: the client number comes from the
    // settings and stays the same whichever company was chosen.
    if (job_.source.store && parties::Companies(*job_.source.store).list_companies().size() > 1)
        warn("DATEV_CLIENT_NUMBER_WRITTEN",
            fmt::format("Sie haben mehrere Firmen. Dieser Stapel trägt die Mandantennummer {} aus den "
                        "Einstellungen; bitte prüfen, ob sie zu {} gehört.",
                settings_.client_number, text_or(options_.mandant_label, "der gebuchten Firma")),
            "datev.extf700.client_number");
    if (const auto shared = debtors_->shared_accounts(); !shared.empty())
        warn("DATEV_DEBTOR_ACCOUNT_SHARED",
            fmt::format("Mehrere Kunden haben dasselbe Debitorenkonto: {}. In den Büchern lässt sich nicht "
                        "trennen, wer was schuldet. Ist es kein Sammelkonto, leeren Sie bitte bei einem von "
                        "ihnen das Feld „DATEV Debitor“: Seine neuen Rechnungen bekommen dann ein eigenes. "
                        "Frühere können auf dem alten bleiben; bitte sagen Sie es Ihrem Steuerberater.",
                join(first_few(shared), "; ")),
            "customer.datev_debtor_number");
    // Matters for full runs, since a delta run has already dropped known ids in choose_invoices.
    // At this point documents_ holds invoices alone; fees are counted separately in
    // add_dunning_fees.
    const auto again = std::ranges::count_if(
        documents_, [&](const ExportedDocument& document) { return exported.contains(document.doc_id); });
    if (again > 0)
        warn(EXPORTED_AGAIN,
            fmt::format(
                "{} von {} Rechnungen standen schon in einem früheren Export. Wer beide Stapel einliest, "
                "bucht sie doppelt: Bitte sagen Sie es Ihrem Steuerberater.",
                again, documents_.size()),
            "date_range");
}

// untaxed_ maps each reason to its invoice numbers, and amounts without VAT share the account
// stored under "0.0". A single reason is a problem only if that account is still 8120 and the
// reason is not the one for exports. Two or more reasons are reported whatever the account is: "§
// 19" beside "Nullsteuersatz", for instance.
void DatevExport::warn_of_one_account_for_all()
{
    std::vector<std::string> kinds;
    for (const auto& [reason, numbers] : untaxed_)
        kinds.push_back(reason + " (" + join(first_few({numbers.begin(), numbers.end()}), ", ") + ")");
    constexpr const char* OF_EXPORTS = "8120"; // in the settings until somebody changes it
    const auto account = trimmed(as_text(get(settings_.revenue_accounts_by_vat, "0.0")));
    if (kinds.size() == 1 && account == OF_EXPORTS && !untaxed_.contains(untaxed_as({.untaxed = "G"})))
        warn("DATEV_UNTAXED_ON_ONE_ACCOUNT",
            fmt::format(
                "Umsätze ohne Umsatzsteuer stehen auf dem Konto {}, das für Ausfuhren gilt: {}. Bitte "
                "fragen Sie Ihren Steuerberater nach dem richtigen „Erlöskonto 0,0%“.",
                OF_EXPORTS, kinds.front()),
            "datev.extf700.revenue_accounts_by_vat");
    if (kinds.size() < 2)
        return;
    warn("DATEV_UNTAXED_ON_ONE_ACCOUNT",
        "Umsätze ohne Umsatzsteuer stehen auf einem Konto, gehören aber auf verschiedene: "
            + join(kinds, "; ") + ". Bitte sagen Sie es Ihrem Steuerberater.",
        "datev.extf700.revenue_accounts_by_vat");
}

// From the first month that was handed over.
std::optional<Period> DatevExport::months_before() const
{
    // If the first run began on 1 January and this one begins on 1 April, the result is 1 January
    // to 31 March. If this run begins on the first day or earlier, the period ends before it
    // begins and holds no day.
    const Period before{first_exported_day(job_.source), add_days(result_.date_from, -1)};
    return before.first ? std::optional(before) : std::nullopt;
}

// Issued when their month had been handed over already: no later period holds them.
void DatevExport::warn_of_forgotten_invoices(BookedInvoices& invoices, std::span<const sales::ArchiveRow> all,
    const std::unordered_set<std::string>& exported)
{
    const auto before = months_before();
    if (!before)
        return;
    // The same conditions as for a booking in this run, except that the company is checked here,
    // because accept is not called for these invoices.
    std::vector<std::string> ids;
    for (const auto& row : all)
        if (is_in_period(*before, row.date) && !exported.contains(row.id)
            && std::ranges::count(options_.allowed_statuses, row.status) > 0 && company_->takes(row.id))
            ids.push_back(row.id);

    std::vector<std::string> late;
    std::vector<std::string> refused;
    // The invoices are mapped as if they were to be booked, but just to sort them: no row,
    // document or debtor account comes of it.
    invoices.read(ids, [&](const std::string& id, const Json& snapshot, BookedInvoice& booked) {
        const auto invoice = read_datev_invoice(id, snapshot, std::move(booked), *files_);
        const auto mapped = map(invoice);
        const auto& issues = mapped.blockers;
        if (issues.empty() && mapped.rows.empty())
            return; // over 0.00: there is nothing to book
        // all_of also holds for an empty list. Without the first test a bookable invoice would
        // land among the refused, where front() needs an issue. One issue outside the invoice is
        // enough for `late`: once it is mended, the month can be exported again.
        if (issues.empty() || !std::ranges::all_of(issues, lies_in_invoice))
            late.push_back(invoice.invoice_number);
        else
            refused.push_back(issues.front().message);
    });
    if (!late.empty())
        warn(FORGOTTEN,
            fmt::format(
                "Ältere Rechnungen, die noch kein Export übergeben hat: {} ({}). Bitte ihren Zeitraum im "
                "DATEV-Bereich mit „Nur Delta“ nachholen.",
                late.size(), join(first_few(late), ", ")),
            "date_range");
    if (!refused.empty())
        warn(FORGOTTEN,
            fmt::format("Ältere Rechnungen, die sich nicht buchen lassen: {} ({}). Bitte geben Sie sie Ihrem "
                        "Steuerberater als Beleg.",
                refused.size(), join(first_few(refused), " ")),
            "date_range");
}

// Sorts a read invoice into the result. One of another company or of none raises the skipped count
// and goes no further. For the rest, documents_ takes those that were booked, or every one when
// the run does not book.
void DatevExport::accept(DatevInvoiceData& invoice)
{
    const auto& number = invoice.invoice_number;
    if (!company_->takes(invoice.doc_id)) {
        ++result_.skipped_by_mandant_count;
        if (company_->knows_no_company_of(invoice.doc_id))
            of_no_company_.push_back(number);
        else
            result_.normalizations.push_back({"DATEV_SKIPPED_BY_MANDANT",
                number + ": Die Rechnung gehört zu einer anderen Firma (" + invoice.mandant_label + ").",
                "doc.mandant_id"});
        return;
    }
    // Counted before booking, so these counts can add up to more than invoice_count when invoices
    // are refused.
    ++result_.xrechnung_status_counts[invoice.xrechnung_status];
    if (options_.books && !book(invoice))
        return;
    ++result_.invoice_count;
    if (!invoice.mandant_label.empty() && std::ranges::count(sellers_, invoice.mandant_label) == 0)
        sellers_.push_back(invoice.mandant_label);
    // Moves taken_back out of the invoice, so this has to stay the last use of it.
    documents_.push_back({invoice.doc_id, number, invoice.snapshot_id, invoice.invoice_date,
        std::move(invoice.booked.taken_back)});
}

// False when something keeps the invoice out of the books.
bool DatevExport::book(const DatevInvoiceData& invoice)
{
    auto mapped = map(invoice);
    auto issues = std::move(mapped.blockers);
    // An account is asked for only when the mapping found nothing wrong. account_for may add
    // issues itself, hence the second test below.
    const auto account = issues.empty() ? debtors_->account_for(invoice, issues) : "";
    if (!issues.empty()) {
        // Only if each issue lies in the invoice can it be left out. With one in the invoice and
        // one in the settings, both become blockers, because the settings can be mended.
        if (std::ranges::all_of(issues, lies_in_invoice))
            refused_.push_back(std::move(issues));
        else
            append(result_.blockers, std::move(issues));
        return false;
    }
    append(result_.warnings, remarks_on(invoice));
    append(result_.warnings, std::move(mapped.warnings));
    if (belongs_to_last_year(invoice))
        served_last_year_.push_back(invoice.invoice_number);
    // Amounts of 0.00 are passed over: they put nothing on the account that
    // warn_of_one_account_for_all looks at.
    for (const auto& amount : invoice.booked.amounts.rates)
        if (const auto reason = reason_without_vat(invoice.booked.amounts, amount);
            !reason.empty() && !amount.gross.is_zero())
            untaxed_[reason].insert(invoice.invoice_number);
    // map leaves the account empty, so it is filled in here, the same one for each row of the
    // invoice.
    for (auto& row : mapped.rows) {
        row.konto = account;
        rows_.push_back(std::move(row));
    }
    debtors_->add_master_data(invoice, account);
    return true;
}

// Without the customer's account: who is not booked needs none.
MappedInvoice DatevExport::map(const DatevInvoiceData& invoice) const
{
    MappedInvoice mapped;
    // Amounts that already have blockers are not mapped; their blockers are passed on instead.
    if (invoice.booked.amounts.blockers.empty())
        mapped = map_invoice_to_booking_rows(invoice, {}, settings_, layout_);
    else
        mapped.blockers = invoice.booked.amounts.blockers;
    // The messages are later listed without their invoice, so each must name it. One that already
    // contains the number stays as it is and does not name it twice.
    for (auto& issue : mapped.blockers)
        if (issue.message.find(invoice.invoice_number) == std::string::npos)
            issue.message = invoice.invoice_number + ": " + issue.message;
    return mapped;
}

void DatevExport::leave_out_refused()
{
    if (refused_.empty())
        return;
    // The fees are added later, so whether there are any is not known yet. The setting alone
    // counts as something that may remain; check_size catches the case that nothing came of it.
    const bool others_remain = !documents_.empty() || settings_.export_dunning;
    std::vector<std::string> reasons;
    for (const auto& refused : refused_)
        reasons.push_back("- " + refused.front().message);
    // The order spares the user a pointless question: it is asked only if nothing else blocks the
    // run and something would be left to export. Each invoice appears with its first issue.
    if (is_blocked() || !others_remain
        || !job_.ask("Diese Rechnungen lassen sich nicht buchen:\n" + join(first_few(reasons), "\n")
            + "\n\nSoll der Export ohne sie weiterlaufen? Bitte geben Sie sie Ihrem Steuerberater als Beleg. "
              "Jeder weitere Lauf nennt sie, bis sie übergeben sind.")) {
        const auto* advice = others_remain ? " Der Export kann sie nach Rückfrage auslassen."
                                           : " Sonst gibt es im Zeitraum nichts zu buchen: Bitte geben Sie "
                                             "sie Ihrem Steuerberater als Beleg.";
        // The advice goes to the last issue of each invoice, so that it stands once, after its
        // reasons.
        for (auto& refused : refused_) {
            refused.back().message += advice;
            append(result_.blockers, std::move(refused));
        }
        return;
    }
    // These invoices are not in documents_ and so are not registered, which is why later runs can
    // still name them.
    for (const auto& refused : refused_)
        warn(LEFT_OUT, "Nicht im Buchungsstapel: " + refused.front().message, "invoice");
}

// Books the fees of the period and names older ones that no run has handed over. A faulty fee
// account blocks the run before a letter is read.
void DatevExport::add_dunning_fees(const std::unordered_set<std::string>& exported)
{
    const auto& fee_account = settings_.dunning_fee_account;
    if (!is_account(fee_account))
        return block("DATEV_DUNNING_FEE_ACCOUNT_INVALID",
            "Erlöskonto Mahngebühren „" + fee_account + "“ besteht nicht nur aus Ziffern.",
            "datev.extf700.dunning_fee_account");
    // Checked for the full layout alone. With an account length of 4, "8400" passes and "84000"
    // does not.
    if (layout_.is_full() && fee_account.size() > static_cast<size_t>(settings_.account_length))
        return block("DATEV_DUNNING_FEE_ACCOUNT_TOO_LONG",
            "Erlöskonto Mahngebühren " + fee_account + " ist länger als die Sachkontenlänge.",
            "datev.extf700.dunning_fee_account");
    const Period period{result_.date_from, result_.date_to};
    const auto before = months_before();
    size_t again = 0;
    std::vector<std::string> late;
    for (const auto& letter : finance::list_stored_letters(*job_.source.store)) {
        const auto fee = fee_of(letter);
        if (fee <= Decimal())
            continue;
        // The prefix keeps fees apart from invoices, as both are registered in the same column. It
        // must stay the same between runs, or fees already handed over would look new.
        const auto key = "dunning:" + letter.id;
        const bool is_exported = exported.contains(key);
        // A fee from the months before is only named, never booked here: its date lies outside the
        // period of this batch. Reading its invoice leaves out fees that could not be booked or
        // belong to another company.
        if (!is_exported && before && is_in_period(*before, letter.date)) {
            std::vector<DatevIssue> unsaid; // the run for its month tells them
            if (read_dunned_invoice(letter, unsaid))
                late.push_back(letter.title());
        } else if (is_in_period(period, letter.date) && !(options_.only_new && is_exported)
            && book_fee(letter, fee)) {
            dunning_fees_.push_back({key, letter.invoice_number});
            // Adds 1 for a fee that an earlier run had, otherwise 0.
            again += is_exported;
        }
    }
    if (again > 0)
        warn(EXPORTED_AGAIN,
            fmt::format("{} von {} Mahngebühren standen schon in einem früheren Export. Wer beide Stapel "
                        "einliest, bucht sie doppelt: Bitte sagen Sie es Ihrem Steuerberater.",
                again, dunning_fees_.size()),
            "date_range");
    if (!late.empty())
        warn(FORGOTTEN,
            fmt::format("Ältere Mahngebühren, die noch kein Export übergeben hat: {} ({}). Bitte ihren "
                        "Zeitraum im DATEV-Bereich mit „Nur Delta“ nachholen.",
                late.size(), join(first_few(late), ", ")),
            "date_range");
}

// As the letter asked for it. Older letters do not say: they cost what the settings name for their stage.
Decimal DatevExport::fee_of(const finance::StoredLetter& letter) const
{
    // A fee stated in the letter wins even if it is 0; the caller then skips the letter instead of
    // falling back to the settings.
    if (letter.fee)
        return Decimal::from_double(*letter.fee).rounded();
    // Stages count from 1 and the array from 0, so stage 2 reads entry 1. A stage below 1 is taken
    // as 1, and one beyond the array costs nothing and is not booked.
    const auto stage = static_cast<size_t>(std::max(letter.stage, 1));
    return stage <= settings_.dunning_fees.size() ? settings_.dunning_fees[stage - 1].rounded() : Decimal();
}

// False when the fee stays out of the books.
bool DatevExport::book_fee(const finance::StoredLetter& letter, const Decimal& fee)
{
    std::vector<DatevIssue> remarks;
    auto invoice = read_dunned_invoice(letter, remarks);
    append(result_.warnings, std::move(remarks));
    if (!invoice)
        return false;
    // Unlike in book, a missing account does not block the run: the fee stays out with a warning
    // of its own, and the reasons in `refusals` are not passed on.
    std::vector<DatevIssue> refusals;
    const auto account = debtors_->account_for(*invoice, refusals);
    if (!refusals.empty()) {
        warn("DATEV_DUNNING_DEBTOR_FAILED", "Kein Debitor für Mahnung " + letter.invoice_id, "dunning");
        return false;
    }
    // The account is looked up before this, with the invoice as it was read. From here on the copy
    // stands for the fee: stage 2 gives "MAHN-2-" and the invoice id, dated by the letter, so that
    // the booking falls into the letter's period.
    invoice->invoice_number = fmt::format("MAHN-{}-{}", letter.stage, letter.invoice_id);
    invoice->invoice_date = parse_date(letter.date);
    rows_.push_back(map_dunning_fee(*invoice, fee, letter.stage, account, settings_, layout_));
    return true;
}

// Nothing when the fee cannot be booked: an issue says why, unless the invoice is another company's.
std::optional<DatevInvoiceData> DatevExport::read_dunned_invoice(
    const finance::StoredLetter& letter, std::vector<DatevIssue>& issues)
{
    // Stays empty if the callback is not called for this id, which the test below treats like an
    // invoice with blocked amounts.
    std::optional<DatevInvoiceData> invoice;
    BookedInvoices(job_, {}).read(
        {letter.invoice_id}, [&](const std::string& id, const Json& snapshot, BookedInvoice& booked) {
            invoice = read_datev_invoice(id, snapshot, std::move(booked), *files_);
        });
    if (!invoice || !invoice->booked.amounts.blockers.empty()) {
        issues.push_back({"DATEV_DUNNING_INV_MISSING",
            fmt::format(
                "Mahnung Stufe {} für fehlende/ungültige Rechnung {}", letter.stage, letter.invoice_id),
            "dunning"});
        return std::nullopt;
    }
    // Comes before the currency check, so that no warning speaks of another company's invoice.
    if (!company_->takes(invoice->doc_id))
        return std::nullopt;
    if (invoice->currency != "EUR") {
        issues.push_back({"DATEV_DUNNING_CURRENCY",
            fmt::format("Mahngebühr Stufe {} zu {}: {} lässt sich nicht buchen, nur EUR.", letter.stage,
                invoice->invoice_number, invoice->currency),
            "dunning"});
        return std::nullopt;
    }
    return invoice;
}

void DatevExport::check_size()
{
    // Set before the return, so that a blocked run also reports how many rows it had reached.
    result_.booking_row_count = static_cast<int>(rows_.size());
    if (is_blocked())
        return;
    // With bookings the rows count, not the invoices: a period with nothing but invoices over 0.00
    // is empty, too.
    if (options_.books ? rows_.empty() : documents_.empty()) {
        std::string message
            = "Keine exportfähigen Daten (weder Rechnungen noch Mahnungen) im angegebenen Zeitraum gefunden.";
        if (const auto others = result_.skipped_by_mandant_count)
            message += fmt::format(" Zu anderen Firmen gehörende Rechnungen: {}.", others);
        block("DATEV_EXPORT_EMPTY", message, "date_range");
    }
    // Exactly 99,999 rows still pass. For 250,000 rows the division gives 2, and the message
    // proposes 3 parts.
    if (rows_.size() > MOST_ROWS)
        block("DATEV_TOO_MANY_ROWS",
            fmt::format(
                "{} Buchungen sind zu viele für einen Stapel (höchstens {}). Bitte den Zeitraum teilen, zum "
                "Beispiel in {} gleiche Abschnitte.",
                rows_.size(), MOST_ROWS, rows_.size() / MOST_ROWS + 1),
            "date_range");
}

// The start of the financial year is given as the bare year of date_from, such as "2024". That
// describes the whole batch because check_period refuses to book across two years.
std::string DatevExport::render_bookings() const
{
    return render_booking_batch(
        {.header = {.beraternummer = settings_.advisor_number,
             .mandantennummer = settings_.client_number,
             .wirtschaftsjahr_beginn = std::to_string(static_cast<int>(result_.date_from.year())),
             .sachkontenlaenge = std::to_string(settings_.account_length),
             .datum_von = date_digits(result_.date_from),
             .datum_bis = date_digits(result_.date_to),
             .bezeichnung = "Orvedo Export " + to_iso(today())},
            .rows = rows_,
            .layout_profile = result_.layout_profile,
            .encoding_mode = result_.encoding_mode,
            .include_column_header = options_.include_column_header});
}

std::string DatevExport::render_master_data() const
{
    return debtors_->render_master_data(result_.encoding_mode);
}

// For failures after the constructor: the added blocker makes finished report the run as
// unsuccessful.
void DatevExport::fail(const std::string& reason)
{
    block("DATEV_CSV_WRITE_FAILED", "CSV konnte nicht geschrieben werden: " + reason, "target_path");
}

// Works on a copy and leaves result_ as it is. The paths of report and logs are set here, before
// the files exist, so that the report can name its own path.
ExportResult DatevExport::finished(const Written& written) const
{
    auto result = result_;
    result.success = !is_blocked();
    result.finished_at = local_now_iso();
    result.csv_path = written.csv;
    result.stammdaten_csv_path = written.stammdaten_csv;
    result.belegpaket_zip_path = written.belegpaket_zip;
    result.zip_path = written.zip.empty() ? written.belegpaket_zip : written.zip;
    const auto folder = history_folder(result);
    // A run that wrote no bookings has no file name to go by, hence the fixed stem. Otherwise
    // "EXTF_Maerz_Buchungen.csv" leads to "EXTF_Maerz_Buchungen_export_report.json".
    const auto stem = text_or(from_path(written.csv.stem()), "DATEV_EXTF700_Buchungen");
    result.report_path = folder / to_path(stem + "_export_report.json");
    result.export_log_json_path = folder / to_path(stem + "_export_log.json");
    result.export_log_txt_path = folder / to_path(stem + "_export_log.txt");
    return result;
}

// Registering comes before the logs, so that they include a warning about the registry. A warning
// about the logs themselves can reach only the returned result and, as a count, nothing written
// earlier.
const ExportResult& DatevExport::complete(const Written& written)
{
    result_ = finished(written);
    register_documents();
    write_logs();
    write_protocol();
    return result_;
}

// Later runs ask what this one has booked.
void DatevExport::register_documents()
{
    const auto no_registry = [&](const std::string& reason) {
        warn("DATEV_EXPORT_REGISTRY_UNAVAILABLE",
            "DATEV Export-Registry konnte nicht initialisiert werden: " + reason
                + " Ein Lauf mit „Nur Delta“ bucht diese Rechnungen noch einmal.",
            "db_path");
    };
    // Blocked runs and runs without bookings are registered with an empty list: their row is kept,
    // but no later run takes their invoices for handed over.
    const bool counts = result_.success && options_.books;
    std::vector<ExportedDocument> exported;
    if (counts) {
        exported = documents_;
        exported.insert(exported.end(), dunning_fees_.begin(), dunning_fees_.end());
    }
    // The files already stand at this point, so a failure here becomes a warning and does not undo
    // the export. Without the right to write, the user is told only if there was something to
    // register.
    if (job_.source.may_write)
        try {
            register_datev_export(job_.source, result_, exported);
        } catch (const std::exception& error) {
            no_registry(database::describe_failure(error));
        }
    else if (counts)
        no_registry("Es fehlt das Schreibrecht.");
}

void DatevExport::write_logs()
{
    try {
        // All three share one try: if the first cannot be written, the other two are not
        // attempted.
        write_json_file(result_.report_path, build_export_report_payload(result_));
        write_json_file(result_.export_log_json_path, build_export_log_payload(result_));
        platform::write_file_atomic(result_.export_log_txt_path, export_log_text(result_));
    } catch (const std::exception& error) { // the bookings stand all the same
        warn("DATEV_EXPORT_LOG_UNAVAILABLE",
            "Das Protokoll konnte nicht geschrieben werden: " + database::describe_failure(error),
            "report_path");
    }
}

void DatevExport::write_protocol() const
{
    std::vector<std::string> left_out;
    for (const auto& issue : result_.warnings)
        if (issue.code == LEFT_OUT)
            left_out.push_back(issue.message);
    // The package if there is one, otherwise the bookings. After a blocked run both are empty, and
    // the checksum stays empty as well; it does so, too, when the file cannot be hashed.
    const auto& main_file = result_.zip_path.empty() ? result_.csv_path : result_.zip_path;
    ExportProtocolWriter(job_.source)
        .write_protocol({.export_id = result_.export_id,
                            .export_type = "DATEV",
                            .status = result_.status(),
                            .period = {result_.date_from, result_.date_to},
                            .records_count = result_.invoice_count,
                            .target = main_file,
                            .created_at = result_.created_at,
                            .filters = {{"mode", result_.mode}, {"mandant_id", result_.mandant_id},
                                {"layout", result_.layout_profile}},
                            .checksum_sha256 = std::make_shared<std::string>(
                                main_file.empty() ? "" : sha256_file(main_file).value_or("")),
                            .error_details = join(left_out, "\n")},
            history_folder(result_));
}

// Keeps the order of the warnings. Those meant for the report, such as
// DATEV_INVOICE_STATUS_SKIPPED, are passed over here but remain in the result.
std::vector<std::string> warnings_for_user(const std::vector<DatevIssue>& warnings)
{
    std::vector<std::string> messages;
    for (const auto& issue : warnings)
        if (issue.audience == Audience::user)
            messages.push_back(issue.message);
    return messages;
}

// With the suffix enforced, "Maerz.txt" becomes "EXTF_Maerz_Buchungen.csv" and
// "Maerz_Stammdaten.csv". "extf_Maerz_buchungen.CSV" becomes "EXTF_Maerz_buchungen.CSV" and the
// same master data name: prefix and suffix are recognised in any case and not doubled.
DatevFileNames datev_file_names(const fs::path& target, bool enforce_buchungen_suffix)
{
    constexpr std::string_view FORMAT = "EXTF_";
    constexpr std::string_view SUFFIX = "_buchungen";
    const bool is_csv = equals_ignoring_case(from_path(target.extension()), ".csv");
    auto stem = from_path(target.stem());
    if (to_upper(stem).starts_with(FORMAT))
        stem.erase(0, FORMAT.size());
    const bool has_suffix = to_lower(stem).ends_with(SUFFIX);
    // Taken before the suffix is added, so the master data never carries it.
    const auto bare = has_suffix ? stem.substr(0, stem.size() - SUFFIX.size()) : stem;
    if (!has_suffix && enforce_buchungen_suffix)
        stem += "_Buchungen";
    const auto extension = is_csv ? from_path(target.extension()) : ".csv";
    return {target.parent_path() / to_path(std::string(FORMAT) + stem + extension),
        target.parent_path() / to_path(bare + "_Stammdaten.csv")};
}

ExportResult export_datev_extf700(const ExportJob& job, const DatevRunOptions& options, const PackDatev& pack)
{
    DatevExport run(job, options);
    // Nothing has been written, so complete gets no paths; it still registers and logs the
    // refusal.
    if (run.is_blocked())
        return run.complete();
    const auto target = job.target.empty() ? usual_target(job.source.settings, "DATEV_EXTF700_") : job.target;
    const auto names = datev_file_names(target, options.enforce_buchungen_suffix);
    DatevExport::Written written;
    try {
        // The long part first: until it is done, nothing stands at the target. Once it is, the rest takes a
        // moment: given up now, the export would leave a package that no later run knows.
        if (pack)
            written.zip = pack(run);
        else
            job.check_cancelled();
        // Both texts are rendered before write_files starts, so a failure in rendering leaves the
        // files at the target untouched.
        write_files(names, run.render_master_data(), run.render_bookings());
        written.csv = names.bookings;
        written.stammdaten_csv = names.master_data;
    } catch (const ExportCancelled&) {
        // Giving up is not a failure: it passes through to the caller, and the run is neither
        // registered nor logged.
        throw;
    } catch (const std::exception& error) {
        std::error_code ignored;
        // The package was finished but its bookings were not, so it must not stay behind. Clearing
        // `written` then keeps the result from naming files that are not there.
        if (!written.zip.empty())
            fs::remove(written.zip, ignored);
        written = {};
        run.fail(database::describe_failure(error));
    }
    // complete returns a reference into `run`; the return by value copies the result before `run`
    // ends.
    return run.complete(written);
}

}
