/*
 * Writes invoices, customers, the links between them and articles as CSV tables for audit
 * software, with a README, a manifest and checksums. add_idea_pruefdaten() first normalizes the
 * options and loads the column lists from the schema, then TableReader gathers the rows and
 * to_table() renders them in the chosen format. TableReader goes through the invoices once and
 * notes their customers and articles on the way, so the customer table can only follow after the
 * last invoice. Invoices without a known customer stay in the invoice table but get no link, and
 * are reported as warnings.
 */
#include "exports/audit/idea_export.h"

#include "exports/audit/audit_tables.h"
#include "exports/runs/booked_invoices.h"
#include "exports/runs/export_period.h"
#include "exports/runs/left_out.h"
#include "exports/runs/listed_documents.h"
#include "exports/runs/package.h"
#include "foundation/event_log.h"
#include "foundation/files/csv.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/parties/known_customers.h"
#include "sales/store/document_list.h"
#include "sales/store/document_reader.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace orvedo::exports {

namespace {

// Fails before anything is written if one of the three tables has no columns, instead of producing
// empty tables. The article table is not checked, since its columns are fixed in
// add_idea_pruefdaten().
Json load_idea_export_schema()
{
    const auto path = get_resource_path("config/idea_export_schema.json");
    const auto file = read_json_file(path);
    for (const char* table : {"bewegungsdaten", "stammdaten_kunden", "verknuepfungen"})
        if (list_at(get(file.value, table), "columns").empty())
            throw ExportError(
                "Die Beschreibung der Prüftabellen fehlt oder ist unvollständig: " + from_path(path));
    return file.value;
}

// Normalizes in place and then checks, so later code can compare exactly. " final " becomes
// "FINAL", and of a longer delimiter such as ";;" only the first character counts. An empty status
// becomes "ALL", although an untouched IdeaOptions says "FINAL".
void check_options(IdeaOptions& options)
{
    options.delimiter = text_or(options.delimiter, ";").substr(0, 1);
    options.decimal = text_or(options.decimal, ",").substr(0, 1);
    options.status_filter = text_or(to_upper(trimmed(options.status_filter)), "ALL");
    if (options.delimiter != ";" && options.delimiter != ",")
        throw ExportError("Delimiter muss ';' oder ',' sein.");
    if (options.decimal != "," && options.decimal != ".")
        throw ExportError("Decimal muss ',' oder '.' sein.");
    if (options.status_filter != "ALL" && options.status_filter != "FINAL"
        && options.status_filter != "ARCHIVED")
        throw ExportError("Status-Filter muss ALL, FINAL oder ARCHIVED sein.");
}

// An invoice in skipped is also in invoices; it is only left out of links and adds nothing to
// customers.
struct IdeaTables {
    std::vector<Json> invoices;
    std::vector<Json> customers;
    std::vector<Json> links;
    std::vector<Json> articles;
    std::vector<std::string> skipped; // invoices whose customer is unknown

    bool has_data() const { return !invoices.empty() || !customers.empty(); }
};

class TableReader {
public:
    // Loads all invoices regardless of the filter, and booked_ is built from this full list. The
    // status filter is kept as a reference, so the string must outlive the reader.
    TableReader(const ExportJob& job, const std::string& status_filter)
        : job_(job), status_filter_(status_filter), known_(*job.source.store),
          all_(list_invoices(job.source)), booked_(job, all_)
    {
    }

    // Meant for one call, because it moves the tables out. The invoices must come first, as they
    // fill customers_; the map then yields each customer once, sorted by id.
    IdeaTables read()
    {
        read_invoices(wanted_invoices());
        for (const auto& [id, customer] : customers_)
            add_customer(id, *customer);
        return std::move(tables_);
    }

private:
    bool is_wanted(const sales::ArchiveRow& row) const
    {
        // A row has to pass both tests. Without a period no date is looked at.
        const bool has_period = job_.period.first || job_.period.last;
        if (has_period && !is_in_period(job_.period, row.date))
            return false;
        // "FINAL" takes every status that is_issued() accepts, while "ARCHIVED" matches only that
        // very status.
        return status_filter_ == "ALL" || (status_filter_ == "FINAL" && sales::is_issued(row.status))
            || status_filter_ == row.status;
    }

    std::vector<sales::ArchiveRow> wanted_invoices() const
    {
        // A copy, because the rows are filtered and extended here while all_ stays complete.
        auto rows = all_;
        std::set<std::string> known;
        for (const auto& row : rows)
            known.insert(row.id);
        // The oldest versions kept theirs in a table of its own.
        auto db = job_.source.store->conn();
        // An id found in both places is taken from all_, so no invoice appears twice.
        for (auto& row : sales::list_oldest_invoices(db))
            if (!known.contains(row.id))
                rows.push_back(std::move(row));
        std::erase_if(rows, [&](const sales::ArchiveRow& row) { return !is_wanted(row); });
        // Sorts by day, then by number. Numbers compare as text, so RE-10 comes before RE-9. This
        // order carries over to the invoice and link tables, and read_invoices() depends on the
        // documents arriving in it.
        std::ranges::stable_sort(
            rows, {}, [](const sales::ArchiveRow& row) { return std::pair(iso_day(row.date), row.number); });
        return rows;
    }

    // Adds every row exactly once, with its document if the reader has one and with an empty one
    // otherwise. For rows O1, N1, O2, where only N1 has a document, the single callback adds O1
    // empty and then N1, and the loop after the reading adds O2.
    void read_invoices(const std::vector<sales::ArchiveRow>& rows)
    {
        std::vector<std::string> ids;
        for (const auto& row : rows)
            ids.push_back(row.id);
        size_t done = 0;
        sales::read_documents(*job_.source.documents, sales::DocumentType::INVOICE, ids,
            [&](const std::string& id, const Json& invoice) {
                // The reader must deliver the documents in the order of ids. An id that lies
                // behind done already would never be found.
                while (rows[done].id != id) // of the oldest versions
                    add_invoice(rows[done++], {});
                job_.report("Rechnungen werden gelesen", done, rows.size());
                add_invoice(rows[done++], invoice);
                for (const auto& line : list_at(invoice, "lines"))
                    add_article("", line);
            });
        // Rows after the last delivered document; with no documents at all, these are all rows.
        while (done < rows.size())
            add_invoice(rows[done++], {});
        // Lines in this table have an id of their own, which becomes the article_id. Lines inside
        // a document are passed with an empty one.
        auto db = job_.source.store->conn();
        if (database::table_exists(db, "invoice_lines"))
            for_each_row(db, "SELECT * FROM invoice_lines", {},
                [&](const Json& line) { add_article(text_at(line, "id"), line); });
    }

    // Without a known customer the row still carries the customer number and name from the
    // invoice, but the debtor number stays empty.
    void add_invoice(const sales::ArchiveRow& row, const Json& invoice)
    {
        const auto* customer = known_.find(row.customer_number, row.customer, object_at(invoice, "buyer"));
        const auto customer_id = customer ? known_.id_of(*customer) : row.customer_number;
        // The deductions are added up as gross amounts and go through signed_amount() like net,
        // tax and gross, so all four follow the same rule for the sign.
        double deducted = 0.0;
        for (const auto& payment : row.deducted)
            deducted += payment.gross;
        // The column invoice_id holds the invoice number, not row.id. The links use the same
        // number as source_id, which lets the two tables be joined.
        tables_.invoices.push_back({{"invoice_id", row.number}, {"invoice_date", iso_day(row.date)},
            {"customer_id", customer_id}, {"customer_name", row.customer}, {"status", row.status},
            {"amount_net", signed_amount(row, row.net)}, {"amount_tax", signed_amount(row, row.tax)},
            {"amount_gross", signed_amount(row, row.gross)}, {"currency", row.currency},
            {"debtor_number", customer ? customer->datev_debtor_number : ""}, {"type_code", row.type_code},
            {"preceding_invoice", row.preceding_number}, {"preceding_effect", row.preceding_effect},
            {"amount_deducted", signed_amount(row, deducted)},
            {"amount_revenue", booked_.revenue(row.id).to_double()},
            {"seller_name", trimmed_at(invoice, "seller.name")},
            {"seller_vat_id", trimmed_at(invoice, "seller.vat_id")},
            {"seller_tax_number", trimmed_at(invoice, "seller.tax_no")}});
        if (!customer) {
            tables_.skipped.push_back(row.number);
            return;
        }
        // emplace keeps the first entry, so a customer with many invoices gets one row in the
        // customer table but one link for each invoice.
        customers_.emplace(customer_id, customer);
        tables_.links.push_back({{"source_type", "invoice"}, {"source_id", row.number},
            {"target_type", "customer"}, {"target_id", customer_id}, {"relation_type", "invoice_customer"}});
    }

    void add_customer(const std::string& id, const parties::Customer& customer)
    {
        // Trimming after joining street and house number avoids a stray space when either is
        // empty. zip is used only where postcode is empty.
        tables_.customers.push_back(
            {{"customer_id", id}, {"customer_number", trimmed(customer.customer_number)},
                {"name", customer.name}, {"street", trimmed(customer.street + " " + customer.house_no)},
                {"postcode", text_or(customer.postcode, customer.zip)}, {"city", customer.city},
                {"country", customer.country}, {"vat_id", customer.vat_id}, {"email", customer.email},
                {"phone", customer.phone}, {"debtor_number", customer.datev_debtor_number}});
    }

    void add_article(const std::string& id, const Json& line)
    {
        const auto text
            = [&](std::initializer_list<std::string_view> keys) { return trimmed(first_text(line, keys)); };
        const auto number = text({"article_number", "sku", "item_no", "seller_item_id"});
        const auto description = text({"name", "description", "title"});
        // Drops lines that name nothing, and repeated ones. Unit and tax rate are not part of the
        // key: if the same article comes first with 19 and later with 7, only the row with 19
        // remains. The line breaks keep "A" + "BC" apart from "AB" + "C".
        if ((id.empty() && number.empty() && description.empty())
            || !known_articles_.insert(id + "\n" + number + "\n" + description).second)
            return;
        // vat_rate is read only where the line has no tax_rate, so a tax_rate that is present
        // wins.
        tables_.articles.push_back({{"article_id", id}, {"article_number", number},
            {"description", description}, {"unit", text({"unit_code", "unit", "uom"})},
            {"tax_rate", as_number(get(line, is_missing(line, "tax_rate") ? "vat_rate" : "tax_rate"))}});
    }

    const ExportJob& job_;
    const std::string& status_filter_;
    sales::KnownCustomers known_;
    // Must stay declared before booked_: members are initialized in this order, and booked_ is
    // built from all_.
    std::vector<sales::ArchiveRow> all_;
    BookedInvoices booked_;
    // The pointers are not owned; they come from known_, which therefore has to live as long as
    // this map.
    std::map<std::string, const parties::Customer*> customers_; // of the invoices, by the id in the tables
    std::set<std::string> known_articles_;
    IdeaTables tables_;
};

// columns decides which fields appear and in what order, for the header and the rows alike; a
// field of a row that is not listed is left out.
std::string to_table(const Json& columns, const std::vector<Json>& rows, const IdeaOptions& options)
{
    const CsvFormat format{.separator = options.delimiter.front()};
    std::string csv;
    append_csv_row(csv, columns.get<std::vector<std::string>>(), format);
    for (const auto& row : rows) {
        std::vector<std::string> fields;
        for (const auto& column : columns) {
            const auto& value = get(row, column.get<std::string>());
            // Only floating-point values are formatted as amounts: 1234.5 with the decimal sign
            // "," becomes 1234,50. Whole numbers and text keep their form, so a type_code gets no
            // decimals.
            fields.push_back(value.is_number_float()
                    ? replace_all(fixed_text(value.get<double>(), 2), ".", options.decimal)
                    : as_text(value));
        }
        append_csv_row(csv, fields, format);
    }
    return csv;
}

// The counts come from the same tables that are written as CSV. The article line tells the reader
// why that file can be absent, and skipped invoices are listed by number only if there are some.
std::string readme(const ExportJob& job, const IdeaOptions& options, const IdeaTables& tables,
    const std::string& schema_version)
{
    auto text
        = fmt::format("# IDEA-/Z3-Prüfdatenexport\n\n- Erstellt: {}\n- Zeitraum von: {}\n- Zeitraum bis: {}\n"
                      "- Statusfilter: {}\n- Delimiter: {}\n- Decimal: {}\n- Schema-Version: {}\n\n"
                      "## Inhalte\n- bewegungsdaten.csv: {} Zeilen\n- stammdaten_kunden.csv: {} Zeilen\n"
                      "- verknuepfungen.csv: {} Zeilen\n",
            local_now_iso(), text_or(first_day(job.period), "-"), text_or(last_day(job.period), "-"),
            options.status_filter, options.delimiter, options.decimal, schema_version, tables.invoices.size(),
            tables.customers.size(), tables.links.size());
    text += tables.articles.empty()
        ? "- stammdaten_artikel.csv: nicht erzeugt (keine belastbare Artikeldatenbasis erkannt)\n"
        : fmt::format("- stammdaten_artikel.csv: {} Zeilen\n", tables.articles.size());
    text
        += "\n## Abgleich mit dem DATEV-Export\n"
           "- type_code: 380 Rechnung, 326 Abschlagsrechnung, 381 Gutschrift oder Storno, 384 Korrektur oder "
           "Storno\n"
           "- preceding_invoice: die Rechnung, die sie storniert oder berichtigt\n"
           "- preceding_effect: REPLACES ersetzt diese Rechnung, CHANGES ändert sie um die Differenz, "
           "RESTORES nimmt ihre Gutschrift zurück\n"
           "- amount_deducted: Anzahlungen (brutto), die auf der Rechnung abgezogen sind\n"
           "- amount_revenue: der Umsatz (brutto), den der DATEV-Export für sie bucht. Es fehlt darin, was "
           "schon mit einer Abschlagsrechnung oder der ersetzten Rechnung gebucht ist.\n"
           "- seller_name, seller_vat_id, seller_tax_number: die Firma, die sie ausgestellt hat\n"
           "\n## Hinweise\n"
           "- Dieser Export stellt die reale IDEA-/Z3-Prüfdatenbasis bereit (kein separater Fake-Z3-Modus).\n"
           "- UTF-8, Datum ISO 8601\n- checksums.sha256 enthält manifest.json, aber nicht sich selbst\n";
    if (!tables.skipped.empty())
        text += "\n## Übersprungene Rechnungen\n- Folgende invoice_ids wurden nicht in verknuepfungen.csv "
                "aufgenommen, weil keine belastbare Kundenreferenz vorlag:\n- "
            + join(tables.skipped, ", ") + "\n";
    return text;
}

}

std::string idea_export_name()
{
    constexpr size_t TO_THE_MINUTE = 13; // 20260514_1015
    return "IDEA_Z3_PRUEFDATENEXPORT_" + file_stamp().substr(0, TO_THE_MINUTE);
}

ExportPart add_idea_pruefdaten(const Package& root, const ExportJob& job, const IdeaOptions& given)
{
    // A copy, since check_options() changes it. It has to run before TableReader, which compares
    // the status exactly, and before the report and the manifest, which show the values really
    // used.
    auto options = given;
    check_options(options);
    const auto schema = load_idea_export_schema();
    const auto schema_version = text_at(schema, "schema_version", "v1");
    const auto first = first_day(job.period);
    const auto last = last_day(job.period);
    ExportReport report{.export_id = new_export_id("IDEA"),
        .export_type = "IDEA",
        .period = job.period,
        .created_at = local_now_iso(),
        .filters = {{"date_from", first}, {"date_to", last}, {"status_filter", options.status_filter}}};
    const auto tables = TableReader(job, options.status_filter).read();
    report.records_count = static_cast<int>(tables.invoices.size());

    // The name serves both as the key in the schema and as the file name, so the two have to
    // match.
    const auto add = [&](const char* name, const std::vector<Json>& rows) {
        root.add_text(std::string(name) + ".csv",
            to_table(get_path(schema, std::string(name) + ".columns"), rows, options));
    };
    add("bewegungsdaten", tables.invoices);
    add("stammdaten_kunden", tables.customers);
    add("verknuepfungen", tables.links);
    // The schema has no say here: the columns are those that add_article() fills. Without articles
    // there is no file, in line with the README.
    if (!tables.articles.empty())
        root.add_text("stammdaten_artikel.csv",
            to_table({"article_id", "article_number", "description", "unit", "tax_rate"}, tables.articles,
                options));
    root.add_text("README.md", readme(job, options, tables, schema_version));
    const auto info = build_gobd_app_info(job.source);
    // Holds counts and no list of files, so it can be added as ordinary text and is covered by the
    // checksums.
    root.add_text("manifest.json",
        to_pretty_json({{"schema", "orvedo.export.idea_manifest/v1"}, {"created_at", report.created_at},
            {"export_mode", "IDEA_PRUEFDATEN"}, {"tool_version", info.app_version},
            {"db_instance_id", info.db_instance_id}, {"schema_version", schema_version},
            {"options",
                {{"date_from", first}, {"date_to", last}, {"status_filter", options.status_filter},
                    {"delimiter", options.delimiter}, {"decimal", options.decimal}}},
            {"counts",
                {{"bewegungsdaten", tables.invoices.size()}, {"stammdaten_kunden", tables.customers.size()},
                    {"verknuepfungen", tables.links.size()}, {"stammdaten_artikel", tables.articles.size()},
                    {"skipped_missing_customer_ref", tables.skipped.size()}}},
            {"contains_z3_profile_data", tables.has_data()},
            {"notes",
                {"Export ist als IDEA-/Z3-Prüfdatenexport benannt; ein separater Z3-Modus wird nicht "
                 "simuliert.",
                    "stammdaten_artikel.csv wird nur erzeugt, wenn belastbare Artikeldaten aus invoice_lines "
                    "ableitbar sind",
                    "manifest.json ist in checksums.sha256 enthalten",
                    "checksums.sha256 wird selbst nicht gehasht"}}}));
    root.add_listing("checksums.sha256", render_checksums);
    add_protocol(root, report);
    ExportOutcome outcome{.lines = {fmt::format("Rechnungen: {}", tables.invoices.size())}};
    for (const auto& number : tables.skipped)
        outcome.warnings.push_back(
            "Rechnung " + number + ": Ihr Kunde ist nicht gespeichert und fehlt in den Stammdaten.");
    // Only a period can leave invoices out, so an export without limits reports none as missing.
    if (job.period.first || job.period.last)
        outcome.missing = invoices_left_out(job);
    return {std::move(report), std::move(outcome)};
}

ExportOutcome export_idea_pruefdaten(const ExportJob& job, const IdeaOptions& options)
{
    // Checked first, so that a wrong target creates no folder and leaves no start event in the
    // log.
    if (!std::filesystem::is_directory(job.target))
        throw ExportError("Zielordner für IDEA-Export ist ungültig.");
    log_safe_event("export.start", {{"ok", true}, {"export_type", "idea_pruefdaten"}});
    const Package package(Package::Form::folder, job.target / to_path(idea_export_name()), job);
    auto [report, outcome] = add_idea_pruefdaten(package, job, options);
    // The report needs the final path before write_protocol() stores it.
    outcome.path = report.target = package.finish();
    ExportProtocolWriter(job.source).write_protocol(report);
    log_safe_event("export.done",
        {{"ok", true}, {"export_type", "idea_pruefdaten"}, {"items_count", listed_files(package)}});
    return outcome;
}

}
