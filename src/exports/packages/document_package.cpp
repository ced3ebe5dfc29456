/*
 * Collects the invoices, received documents and bank payments of a period, and reports which of
 * them lack a file or a counterpart. BelegpaketExporter does the gathering, for the ZIP made here
 * as well as for the adviser package. Its constructor picks the received documents; add_banking
 * compares them with the links of the payments, and add_documents packs the files and gathers
 * warnings. summary() needs both to have run, since it prints their counts and warnings.
 * note_contents then puts the packed ids into the report, where receipts_too_late of a later
 * export finds them. The preview uses the same selection without writing a package.
 */
#include "exports/packages/document_package.h"

#include "database/rows.h"
#include "einvoice/incoming/incoming_documents.h"
#include "exports/lists/period_rows.h"
#include "exports/packages/earlier_packages.h"
#include "exports/packages/package_manifest.h"
#include "exports/runs/export_period.h"
#include "exports/runs/left_out.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_terms.h"
#include "finance/bank/negligible.h"
#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/worth/preceding.h"

#include <cmath>
#include <fmt/format.h>
#include <set>
#include <tuple>

namespace orvedo::exports {

namespace {

// A part of a file name; every other character than letters, digits and "_-." becomes "-".
std::string token(const std::string& text, const char* fallback)
{
    // Works on code points, not bytes, so that letters such as "ü" stay whole.
    std::u32string kept;
    for (const char32_t letter : to_code_points(trimmed(text)))
        kept += is_letter_or_digit(letter) || letter == U'_' || letter == U'-' || letter == U'.' ? letter
                                                                                                 : U'-';
    // Marks at both ends go: "Müller & Co." becomes "Müller---Co." and then "Müller---Co", and
    // "../x" becomes "x". If nothing but marks is left, the fallback is used, so no part of a file
    // name is empty or starts with a dot.
    const auto begin = kept.find_first_not_of(U"-._");
    if (begin == kept.npos)
        return fallback;
    return from_code_points(kept.substr(begin, kept.find_last_not_of(U"-._") + 1 - begin));
}

// Without a date that can be read, the day on which it came.
std::string date_of(const Json& document)
{
    // A readable invoice date is returned as it stands. Otherwise the first ten characters of the
    // time of creation serve: "2024-03-05 10:11:12" gives "2024-03-05".
    auto date = text_at(document, "invoice_date");
    return iso_day(date).empty() ? text_at(document, "created_at").substr(0, 10) : date;
}

std::string currency_of(const Json& record)
{
    return text_or(text_at(record, "currency"), "EUR");
}

// "Eingangsbeleg P-17 (Papier & Söhne)"
std::string name_of(const Json& document)
{
    const auto vendor = first_text(document, {"vendor_name_raw", "vendor_number"});
    return "Eingangsbeleg " + first_text(document, {"invoice_number", "source_filename", "id"})
        + (vendor.empty() ? "" : " (" + vendor + ")");
}

database::Records incoming_in_period(const ExportJob& job)
{
    // Filtered here rather than in the store, because date_of decides which day counts for a
    // document.
    auto documents = einvoice::IncomingDocuments(*job.source.store).list_incoming_documents();
    std::erase_if(documents, [&](const Json& each) { return !is_in_period(job.period, date_of(each)); });
    return documents;
}

// Received documents that came, or were released, after the packages for their day.
std::vector<std::string> receipts_too_late(const ExportJob& job)
{
    // Looks at days before the current period. If the period has no first day, nothing is listed,
    // since no day is smaller than an empty text.
    std::vector<std::string> lines;
    const einvoice::IncomingDocuments documents(*job.source.store);
    // The query pairs each earlier document with the successful packages whose period covers its
    // day, and drops it if even one of them was made after its last release and holds it. A
    // package that lists received ids is searched for the id in quotes, so that 12 is not found
    // within "123"; for others the time of creation decides. Example: a receipt of 12 March,
    // released on 9 April, is named if the March package dates from 5 April, until a newer March
    // package contains it.
    auto db = job.source.store->conn();
    // What comes home from a checkout, or gets another date, may be older than a package without it: that
    // notes what it holds. Older versions did not.
    for (const auto& document : database::query(db,
             "WITH received AS (SELECT *, coalesce(date(invoice_date), date(created_at)) AS day,"
             " ifnull((SELECT max(ts) FROM incoming_document_events WHERE incoming_id = d.id"
             " AND event_type = 'accepted_for_finance'), '') AS released FROM incoming_documents d),"
             " package AS (SELECT *, datetime(created_at, 'utc') AS made FROM export_runs"
             " WHERE export_type = 'BELEGPAKET' AND status = 'SUCCESS')"
             " SELECT d.* FROM received d JOIN package ON day BETWEEN period_from AND period_to WHERE day < ?"
             " GROUP BY d.id HAVING NOT max(released <= made AND iif(filters_json LIKE '%\"received\"%',"
             " instr(filters_json, '\"' || d.id || '\"'), d.created_at <= made)) ORDER BY day",
             {first_day(job.period)})) {
        // A rejected document is not to be booked, so nobody needs to make an old package again
        // for it.
        if (documents.get_incoming_finance_acceptance_state(text_at(document, "id"))
            == einvoice::REJECTED_FOR_FINANCE)
            continue;
        // Can be dereferenced because the day comes from SQLite's date() and the join drops rows
        // without one.
        const auto date = to_german(*parse_date(text_at(document, "day")));
        // The month is cut from the German date: "12.03.2024" without its first three characters
        // is "03.2024".
        lines.push_back(fmt::format("{} vom {}: kam oder wurde freigegeben, als das Paket für {} schon "
                                    "erzeugt war. Bitte jenes Paket noch einmal erzeugen.",
            name_of(document), date, date.substr(3)));
    }
    return lines;
}

// The original as it was received; an e-invoice may be its XML alone.
std::optional<std::filesystem::path> received_file(const StoredFiles& files, const std::string& id)
{
    // The order decides when several are stored: the PDF or picture as received goes before XML,
    // and XML that was taken out of a PDF comes last.
    for (const auto* kind : {sales::KIND_INCOMING_PDF_RAW, sales::KIND_INCOMING_IMAGE_RAW, sales::KIND_XR_XML,
             sales::KIND_INCOMING_ZUGFERD_XML_EXTRACTED})
        if (auto file = files.artifact(id, kind))
            return file;
    return std::nullopt;
}

// Without sign, so that a debit and its links can be compared. Rounding is needed because 19.99 *
// 100 may fall just below 1999 as a floating-point number; cutting it off would lose a cent.
long long cents_of(const Json& record, const char* key)
{
    return std::llround(std::abs(number_at(record, key)) * 100);
}

// A payment, with what its links say.
struct Payment {
    // This and the next member point into the records given to payments_with_links, which must
    // outlive the payment. links is null for a transaction that has no entry.
    const Json* transaction;
    const database::Records* links;
    long long cents; // without sign
    // Sum of the links' amounts, also without sign; it can exceed cents.
    long long linked = 0;

    bool is_ignored() const { return to_upper(text_at(*transaction, "status")) == "IGNORED"; }
    bool has_links() const { return links && !links->empty(); }
    // A payment linked in part is still open: 100.00 with 60.00 linked leaves 4000 cents to judge.
    // Ignored payments are never open.
    bool is_unmatched() const { return !is_ignored() && !finance::is_negligible(cents - linked); }
};

// Keeps the order of the transactions, with one payment for each.
std::vector<Payment> payments_with_links(
    const database::Records& transactions, const std::map<long long, database::Records>& links)
{
    std::vector<Payment> payments;
    for (const auto& transaction : transactions) {
        // The map is keyed by number, so the id has to be a JSON number; get() throws for a text.
        const auto found = links.find(get(transaction, "id").get<long long>());
        Payment payment{
            &transaction, found == links.end() ? nullptr : &found->second, cents_of(transaction, "amount")};
        if (payment.links)
            for (const auto& link : *payment.links)
                payment.linked += cents_of(link, "mapped_amount");
        payments.push_back(payment);
    }
    return payments;
}

// An amount of zero counts as credit.
const char* direction_of(const Json& transaction)
{
    return number_at(transaction, "amount") < 0.0 ? "debit" : "credit";
}

std::string package_id()
{
    return new_export_id("BP"); // the column that keeps it is unique
}

// The lists may overlap: a payment without links normally stands in both missing and unmatched,
// while one linked in part stands in unmatched alone.
struct CheckedPayments {
    ListTable missing{{"tx_id", "date", "amount", "currency", "direction", "counterparty_name_redacted",
                          "counterparty_iban_redacted", "reason_code", "suggested_action"},
        {}};
    ListTable unmatched{{"tx_id", "date", "amount", "currency", "partner", "purpose", "status"}, {}};
    ListTable conflicts{{"tx_id", "issue_code", "details_redacted"}, {}};
    size_t ignored = 0;
    std::set<std::string> linked_documents; // received ones
};

CheckedPayments check_payments(
    const database::Records& transactions, const std::map<long long, database::Records>& links)
{
    CheckedPayments checked;
    for (const auto& payment : payments_with_links(transactions, links)) {
        const auto& row = *payment.transaction;
        const auto id = text_at(row, "id");
        const auto date = text_at(row, "booking_date");
        const auto amount = number_at(row, "amount");
        const auto partner = text_at(row, "counterparty_name");
        // Adds 0 or 1.
        checked.ignored += payment.is_ignored();
        // Links of ignored payments count here too, so that their documents are not reported as
        // unlinked.
        if (payment.has_links())
            for (const auto& link : *payment.links)
                if (finance::is_incoming_bank_link_target_type(text_at(link, "target_type")))
                    checked.linked_documents.insert(text_at(link, "target_id"));
        // Any link is enough to keep a payment off this list, whatever its amount.
        if (!payment.is_ignored() && !payment.has_links())
            checked.missing.rows.push_back({id, date, amount, currency_of(row), direction_of(row),
                token(partner, "redacted"), "redacted", "NO_LINK", "MANUAL_REVIEW"});
        if (payment.is_unmatched())
            checked.unmatched.rows.push_back(
                {id, date, amount, currency_of(row), partner, text_at(row, "purpose"), "OPEN"});
        // The difference is taken the other way round than in is_unmatched(): links minus payment,
        // to find sums that exceed it. A payment of 100.00 with 120.00 linked gives 2000 cents and
        // the text "allocated_abs=120.00 > tx_abs=100.00". Ignored payments are checked as well.
        if (!finance::is_negligible(payment.linked - payment.cents))
            checked.conflicts.rows.push_back({id, "LINK_SUM_MISMATCH",
                fmt::format("allocated_abs={} > tx_abs={}", Decimal::from_cents(payment.linked).to_fixed(2),
                    Decimal::from_cents(payment.cents).to_fixed(2))});
    }
    return checked;
}

// The linked ids come from the payments of the period, so a document that was paid outside it is
// listed here although a link exists.
ListTable list_unlinked(const database::Records& incoming, const std::set<std::string>& linked)
{
    ListTable unlinked{{"incoming_id", "source_type", "vendor_number", "invoice_number", "date", "gross",
                           "currency", "status", "suggested_action"},
        {}};
    for (const auto& document : incoming)
        if (const auto id = text_at(document, "id"); !linked.contains(id))
            unlinked.rows.push_back({id, text_or(text_at(document, "source_type"), "OTHER"),
                text_at(document, "vendor_number"), text_at(document, "invoice_number"), date_of(document),
                number_at(document, "amount_gross"), currency_of(document), text_at(document, "status"),
                "LINK_TO_TX"});
    return unlinked;
}

}

BelegpaketExporter::BelegpaketExporter(const ExportJob& job, const Package& root)
    : job_(job), root_(root), incoming_(incoming_in_period(job))
{
    // The key "received" is what the query in receipts_too_late looks for in recorded runs;
    // renaming it here alone would break that comparison. If the period has no received documents,
    // the key is not written and the query falls back to the time of creation.
    for (const auto& document : incoming_)
        contents_["received"].push_back(document["id"]);
}

// Packs the files of both directions and collects what is missing or needs care. Call it once the
// content that should precede the files is added, and before summary().
void BelegpaketExporter::add_documents()
{
    // Exists during this method alone; add_outgoing and add_incoming rely on it and must not be
    // called from elsewhere.
    files_.emplace(job_.source);
    const auto invoices = invoices_in_period(job_);
    name_missing(invoices_left_out(job_));
    name_missing(receipts_too_late(job_));
    name_missing(left_between_packages(job_));
    const auto total = invoices.size() + incoming_.size();
    size_t done = 0;
    for (const auto& invoice : invoices) {
        // Reported before the work on a file, so the count starts at 0 and runs on through the
        // received documents.
        job_.report("Belege werden gesammelt", done++, total);
        add_outgoing(invoice);
        // The file of a draft may be packed, but a draft is not noted as contained.
        if (sales::is_issued(invoice.status))
            contents_["invoices"].push_back(invoice.id);
    }
    // Read in one go instead of once for each document. Not const, because the lookup below adds
    // an empty gate for an id that has none.
    auto gates = einvoice::IncomingDocuments(*job_.source.store).read_finance_gates();
    // Number, day and gross amount in cents of the documents that are to be booked.
    std::set<std::tuple<std::string, std::string, long long>> to_book;
    for (const auto& document : incoming_) {
        job_.report("Belege werden gesammelt", done++, total);
        // Packed whatever its state: rejected or unreleased documents are inside too, with a
        // warning.
        add_incoming(document);
        const auto& gate = gates[text_at(document, "id")];
        // A document gets at most one of these warnings. Release is demanded of e-invoice sources
        // only. Rejected and unreleased documents do not enter to_book, so a valid copy is not
        // called a duplicate of them. If RE-7 of the same day over 119.00 comes as XML and as PDF,
        // the first is entered and the second is warned about; documents without a number are not
        // compared.
        if (gate.acceptance == einvoice::REJECTED_FOR_FINANCE)
            warnings_.push_back(name_of(document) + ": abgelehnt, nicht zu buchen");
        else if (!gate.is_open()
            && einvoice::IncomingDocuments::is_erechnung_incoming_source_type(
                text_at(document, "source_type")))
            warnings_.push_back(name_of(document) + ": nicht freigegeben");
        else if (const auto number = trimmed_at(document, "invoice_number"); !number.empty()
                 && !to_book.emplace(number, date_of(document), cents_of(document, "amount_gross")).second)
            // Many vendors send both XML and PDF.
            warnings_.push_back(name_of(document)
                + ": liegt wohl zweimal bei (Nummer, Datum und Betrag sind gleich), bitte nur einmal buchen");
    }
    files_.reset();
}

// In both lists on purpose: missing_ is handed to the caller for its outcome, while warnings_ goes
// into the summary in the package.
void BelegpaketExporter::name_missing(const std::vector<std::string>& lines)
{
    for (auto* list : {&missing_, &warnings_})
        list->insert(list->end(), lines.begin(), lines.end());
}

void BelegpaketExporter::add_outgoing(const sales::ArchiveRow& invoice)
{
    // Starts with the id, so that the name leads back to the stored invoice even if its number had
    // to be altered.
    const auto begin = token(invoice.id, "inv") + "__" + token(invoice.number, "nr");
    const auto file = files_->outgoing_file(invoice);
    if (file || sales::is_issued(invoice.status)) // a draft needs none
        name_missing(files_->missing("Rechnung " + invoice.number, invoice.snapshot_id, file.has_value()));
    if (file) {
        ++counts_.outgoing;
        // For example "a1__RE-7__2024-03-05__119.00__EUR.pdf". The extension is that of the stored
        // file.
        const auto name = fmt::format("{}__{}__{}__{}{}", begin, token(invoice.date, "date"),
            fixed_text(signed_amount(invoice, invoice.gross), 2), token(invoice.currency, "EUR"),
            from_path(file->extension()));
        root_.add_file("outgoing/invoices/" + outgoing_names_.take_file(name), *file);
        return;
    }
    // A draft without a file leaves no trace in the package.
    if (!sales::is_issued(invoice.status))
        return;
    // An issued invoice keeps its place through a short text, so that the gap shows in the folder.
    // It is not counted as outgoing.
    root_.add_text("outgoing/invoices/" + outgoing_names_.take_file(begin + "__missing.txt"),
        "Outgoing invoice artifact missing.");
    warnings_.push_back("Outgoing invoice missing artifact: " + invoice.id);
}

// Packs the original or, if there is none, a text in its place. Just the former raises the count.
void BelegpaketExporter::add_incoming(const Json& document)
{
    const auto id = text_at(document, "id");
    const auto vendor = first_text(document, {"vendor_name_raw", "vendor_number"});
    const auto name = fmt::format("{}__{}__{}__{}__{}__{}", token(id, "incoming"), token(vendor, "vendor"),
        token(date_of(document), "date"), fixed_text(number_at(document, "amount_gross"), 2),
        token(currency_of(document), "EUR"), token(text_at(document, "source_type"), "OTHER"));
    const auto file = received_file(*files_, id);
    name_missing(files_->missing(name_of(document), id, file.has_value()));
    if (file) {
        ++counts_.incoming;
        // The store keeps pictures without their type.
        const auto original = to_path(text_at(document, "source_filename")).extension();
        // A picture stored as ".img" that came as "scan.jpg" gets ".jpg"; if the name it came with
        // has no extension, ".img" stays.
        const auto extension
            = file->extension() == ".img" && !original.empty() ? original : file->extension();
        root_.add_file("incoming/docs/" + name + from_path(extension), *file);
        return;
    }
    root_.add_text("incoming/docs/" + name + ".missing.txt", "Incoming document artifact missing.");
    warnings_.push_back("Incoming document missing artifact: " + id);
}

// Reports added this way appear in the manifest's list of reports. Those written to root_ directly
// do not.
void BelegpaketExporter::add_report(const char* name, const std::string& text)
{
    const auto path = std::string("reports/") + name;
    root_.add_text(path, text);
    reports_.push_back(path);
}

// Writes the payments and their links, then the reports that compare them with the received
// documents. Needs no stored files, so it may run before add_documents.
void BelegpaketExporter::add_banking()
{
    const auto transactions = bank_transactions_in_period(job_);
    counts_.bank_tx = transactions.size();
    for (const auto& transaction : transactions)
        contents_["payments"].push_back(payment_mark(transaction));
    auto table = bank_transaction_table(job_, transactions);
    // Column 4 is overwritten with "debit" or "credit". This relies on the table having one row
    // for each transaction, in the same order.
    for (size_t i = 0; i < table.rows.size(); ++i)
        table.rows[i][4] = direction_of(transactions[i]);
    root_.add_text("banking/transactions/bank_transactions.csv", to_csv(table));

    const auto tables = bank_link_tables(job_, transactions);
    counts_.links = tables.links.rows.size();
    // One text for two files: the links are offered under both names.
    const auto links = to_csv(tables.links);
    root_.add_text("banking/links/bank_tx_links.csv", links);
    root_.add_text("banking/links/payment_allocations.csv", links);
    root_.add_text("banking/links/bank_beleg_zuordnung.csv", to_csv(tables.readable));
    // Reads the cells by position and type. If bank_link_tables changes its columns, this loop
    // must follow, since std::get throws on another type and stoll on an id that is not a number.
    for (const auto& row : tables.links.rows)
        links_.push_back({{"tx_id", std::stoll(std::get<std::string>(row[0]))},
            {"target_type", std::get<std::string>(row[1])}, {"target_id", std::get<std::string>(row[2])},
            {"allocated_amount", std::get<double>(row[3])}, {"currency", std::get<std::string>(row[4])},
            {"match_type", "manual"}, {"confidence", nullptr}});
    add_reports(transactions);
}

void BelegpaketExporter::add_reports(const database::Records& transactions)
{
    const auto links = finance::BankLinks(*job_.source.store).get_links_by_bank_tx();
    const auto payments = check_payments(transactions, links);
    const auto unlinked = list_unlinked(incoming_, payments.linked_documents);
    // Kept for the summary and for the counts in the manifest.
    counts_.missing_receipts = payments.missing.rows.size();
    counts_.unmatched = payments.unmatched.rows.size();
    counts_.unlinked_incoming = unlinked.rows.size();

    // The table holds its numbers as text.
    const auto count = [](size_t number) { return XlsxCell(std::to_string(number)); };
    // Of 10 payments with 3 unmatched and 1 ignored, 6 are matched. The subtraction cannot fall
    // below zero, because an ignored payment is never unmatched. Payments linked in part are among
    // the unmatched ones, and partial_count stays "0".
    const ListTable stats{{"total_bank_tx", "matched_count", "partial_count", "unmatched_count",
                              "ignored_count", "auto_safe_count", "review_count", "manual_count",
                              "incoming_docs_count", "incoming_linked_count"},
        {{count(transactions.size()), count(transactions.size() - counts_.unmatched - payments.ignored), "0",
            count(counts_.unmatched), count(payments.ignored), "0", "0", "0", count(incoming_.size()),
            count(incoming_.size() - counts_.unlinked_incoming)}}};
    // Listed here although not yet written: the caller adds the summary after add_documents, when
    // the warnings are known.
    reports_.emplace_back("reports/report_summary.md");
    add_report("report_missing_receipts.csv", to_csv(payments.missing));
    add_report("report_unlinked_incoming.csv", to_csv(unlinked));
    add_report("report_reconciliation_stats.csv", to_csv(stats));
    // This file exists only if there is a conflict.
    if (!payments.conflicts.rows.empty())
        add_report("report_conflicts.csv", to_csv(payments.conflicts));
    // Under their older names too.
    root_.add_text("reports/missing_receipts.csv", to_csv(payments.missing));
    root_.add_text("reports/unmatched_transactions.csv", to_csv(payments.unmatched));
}

// Can be called more than once, as it changes nothing; the time in it is that of the call.
std::string BelegpaketExporter::summary() const
{
    auto text = fmt::format("# Belegpaket Report Summary\n\n- Generated: {}\n- Missing receipts: {}\n"
                            "- Unlinked incoming: {}\n- Unmatched transactions: {}\n",
        local_now_iso(), counts_.missing_receipts, counts_.unlinked_incoming, counts_.unmatched);
    if (!warnings_.empty())
        text += "\n## Warnings\n";
    for (const auto& warning : warnings_)
        text += "- " + warning + "\n";
    return text;
}

void BelegpaketExporter::note_contents(ExportReport& report) const
{
    // Merges into the filters that are already there, such as the dates, instead of replacing
    // them. Has to run before the protocol is written, else later exports cannot tell what this
    // package held.
    report.filters.update(contents_);
    report.filters["company"] = job_.company_id;
}

// Expects a path below the top folder, such as "outgoing/invoices/a.pdf".
std::string kind_of_package_file(const std::string& path)
{
    constexpr std::pair<std::string_view, const char*> KINDS[]
        = {{"outgoing/", "OUTGOING_FILE"}, {"incoming/", "INCOMING_RAW"},
            {"banking/transactions/", "BANK_TX_EXPORT"}, {"banking/links/", "LINK_EXPORT"},
            {"reports/", "REPORT"}, {"datev/", "DATEV_EXPORT"}, {"manifest/", "MANIFEST"}};
    // Must come before the loop, where "outgoing/" would match first. The ending is compared
    // exactly: ".pdf" gives OUTGOING_PDF, ".PDF" or ".xml" gives OUTGOING_FILE.
    if (path.starts_with("outgoing/") && path.ends_with(".pdf"))
        return "OUTGOING_PDF";
    for (const auto& [begin, kind] : KINDS)
        if (path.starts_with(begin))
            return kind;
    return "FILE";
}

ExportOutcome export_gobd_belegpaket_full(const ExportJob& job)
{
    const auto started_at = local_now_iso();
    const auto first = first_day(job.period);
    const auto last = last_day(job.period);
    // From 2024-01-01 to 2024-03-31 the name ends in "_20240101_20240331_FULL". If either end of
    // the period is open, both dates are left out.
    auto name = "Orvedo_Belegpaket_" + file_stamp();
    if (!first.empty() && !last.empty())
        name += "_" + replace_all(first, "-", "") + "_" + replace_all(last, "-", "");
    name += "_FULL";
    // Here the target is the folder for the ZIP, not the ZIP itself. Checked before anything is
    // opened.
    if (!std::filesystem::is_directory(job.target))
        throw ExportError("Zielordner für Belegpaket ist ungültig.");

    const Package package(Package::Form::zip, job.target / to_path(name + ".zip"), job);
    const auto root = package.below(name);
    BelegpaketExporter exporter(job, root);
    exporter.add_banking();
    exporter.add_documents();
    // After both steps, since it prints the counts of the first and the warnings of the second.
    root.add_text("reports/report_summary.md", exporter.summary());

    const auto& counts = exporter.counts();
    ExportReport report{.export_id = package_id(),
        .export_type = "BELEGPAKET",
        .period = job.period,
        .records_count = static_cast<int>(counts.outgoing + counts.incoming),
        .created_at = started_at,
        .filters = {{"date_from", first}, {"date_to", last}}};
    // The same range goes into the manifest and the export log. An open end is an empty text here.
    const Json range = {{"from", first}, {"to", last}};
    const Json manifest
        = {{"package_id", report.export_id}, {"created_at", started_at}, {"range", range}, {"mode", "FULL"},
            {"counts",
                {{"outgoing", counts.outgoing}, {"incoming", counts.incoming}, {"bank_tx", counts.bank_tx},
                    {"links", counts.links}, {"missing_receipts", counts.missing_receipts},
                    {"unlinked_incoming", counts.unlinked_incoming}, {"unmatched", counts.unmatched}}},
            {"files", Json::array()}, {"links", exporter.links()}, {"reports", exporter.reports()},
            {"warnings", exporter.warnings()}, {"errors", Json::array()}};
    add_manifest(root, manifest, kind_of_package_file);
    // Written while the ZIP is still open, so finished_at is the time at which its content was
    // complete. The filters hold just the dates, not the lists of ids.
    root.add_text("manifest/export_log.json",
        to_pretty_json(
            {{"package_id", report.export_id}, {"started_at", started_at}, {"finished_at", local_now_iso()},
                {"selection_criteria", {{"range", range}, {"filters", report.filters}}},
                {"warnings", exporter.warnings()}, {"errors", Json::array()}}));
    add_protocol(root.below("manifest"), report);

    // What follows depends on a finished ZIP: if this throws, the run is not recorded, and later
    // exports do not take its receipts as delivered.
    report.target = package.finish();
    exporter.note_contents(report);
    ExportProtocolWriter(job.source).write_protocol(report);
    log_safe_event("export.done",
        {{"ok", true}, {"export_type", "gobd_belegpaket_full"}, {"target", from_path(report.target)}});
    return {.path = report.target,
        .lines = {fmt::format("Ausgangsrechnungen: {}", counts.outgoing),
            fmt::format("Eingangsbelege: {}", counts.incoming),
            fmt::format("Bankbuchungen: {}", counts.bank_tx)},
        .missing = exporter.missing()};
}

DocumentPackagePreview preview_document_package(const ExportJob& job)
{
    // Uses the same selection and the same file lookup as the export, so that files which are
    // missing are not counted here either.
    DocumentPackagePreview preview;
    const auto transactions = bank_transactions_in_period(job);
    const auto links = finance::BankLinks(*job.source.store).get_links_by_bank_tx();
    const StoredFiles files(job.source);
    for (const auto& invoice : invoices_in_period(job))
        preview.counts.outgoing += files.outgoing_file(invoice).has_value();
    for (const auto& document : incoming_in_period(job))
        preview.counts.incoming += received_file(files, text_at(document, "id")).has_value();
    preview.counts.bank_tx = transactions.size();
    size_t covered = 0;
    for (const auto& payment : payments_with_links(transactions, links)) {
        // One link is enough to be covered, even if it pays just a part; ignored payments count as
        // well.
        covered += payment.has_links();
        preview.counts.links += payment.has_links() ? payment.links->size() : 0;
    }
    // Avoids a division by zero; without payments the coverage keeps its initial value. With 2 of
    // 3 covered the share is 66.67, times ten and rounded 667, which gives 66.7.
    if (!transactions.empty()) {
        const auto share = 100.0 * static_cast<double>(covered) / static_cast<double>(transactions.size());
        preview.coverage_pct = std::nearbyint(share * 10.0) / 10.0;
    }
    preview.date_range = first_day(job.period) + " bis " + last_day(job.period);
    return preview;
}

}
