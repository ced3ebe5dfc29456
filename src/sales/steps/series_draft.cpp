/*
 * Turns the source document of a recurring series into its next draft. One Drafting object serves
 * one attempt: it checks that the series is due, loads the source, moves on to the invoice that
 * stands in its place, finds a number, builds the draft and saves it together with the run. What
 * it learns about the invoices on the way is kept in members, which the closing message reads, so
 * the source must be settled before the draft is stored. Expected obstacles come back as a
 * SeriesDraft, other failures as exceptions that the entry point turns into a message and a failed
 * run.
 */
#include "sales/steps/series_draft.h"

#include "database/failure_text.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/settings/named_settings.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/counted_dates.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/form/form_presets.h"
#include "sales/form/snapshot_builder.h"
#include "sales/parties/change/draft_parties.h"
#include "sales/parties/change/outdated_parties.h"
#include "sales/related/series.h"
#include "sales/rules/draft.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/invoice_chains.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("series");

constexpr int ALL_RUNS = 5000;
constexpr int ALL_DUE = 500;

using Outcome = SeriesDraft::Outcome;

// Any other setting, an empty one too, leads to the PDF.
std::string next_step(const Json& series)
{
    const auto output = to_lower(trimmed_at(series, "output_default"));
    if (output == "xrechnung")
        return "XRechnung erstellen";
    if (output == "zugferd")
        return "ZUGFeRD erstellen";
    return output == "all" ? "Ausgabeformat wählen" : "PDF prüfen";
}

// The number kept in the series comes first, then the one in the source document, and the stored
// id only where both are empty.
std::string base_number(const Json& series, const Json& source)
{
    if (auto number = trimmed_at(series, "source_doc_number"); !number.empty())
        return number;
    return text_or(document_number(source), trimmed_at(series, "source_doc_id"));
}

// RE-7-01, RE-7-02 and so on: what the series has drafted counts on, even when it was deleted.
long long last_counted(const database::Records& runs, const std::string& base)
{
    // Takes the highest count, not that of the latest run: after RE-7-01 and RE-7-03 the result is
    // 3. Failed runs and those under another base number are passed over, and without any match
    // counting starts at 0.
    long long highest = 0;
    for (const Json& run : runs)
        if (const auto number = read_series_number(trimmed_at(run, "created_doc_id"));
            number && number->marked == base && to_lower(trimmed_at(run, "status")) == "created")
            highest = std::max(highest, number->count);
    return highest;
}

std::string next_number(const SalesRepository& repository, const Series& all, const Json& series,
    const Json& source, const std::string& type)
{
    const auto base = base_number(series, source);
    auto next = last_counted(all.list_series_runs(as_int(series["id"]), ALL_RUNS), base);
    std::optional<std::string> number;
    // The counter is captured by reference, so each further round goes on where the last one
    // stopped and tries no number twice. After a count of 3 the first try is RE-7-04; from 100 on
    // the number simply gets longer.
    while (!number) // it gives up after some
        number = repository.first_free_number(type, [&] { return fmt::format("{}-{:02}", base, ++next); });
    return *number;
}

// As many days after the document's date as the source had.
void keep_days(EditorForm& form, const EditorForm& source, std::string EditorForm::*day)
{
    using std::chrono::sys_days;
    // A source dated the 10th and due on the 24th had 14 days, so a draft made on the 3rd is due
    // on the 17th. Where a day is missing or lies before the document's date, the form keeps what
    // it has.
    const auto from = parse_date(source.doc_date), to = parse_date(source.*day);
    if (from && to && *to >= *from)
        form.*day = to_iso(sys_days(today()) + (sys_days(*to) - sys_days(*from)));
}

Json build_draft(const database::SQLiteStore& store, const Json& source, const std::string& type,
    const std::string& number)
{
    // The source is loaded once unchanged, because its own dates are needed for keep_days after
    // the copy has been dated anew.
    const auto former = load_form(source);
    auto copy = source;
    begin_draft(copy, type);
    auto load = load_form(copy);
    if (!load.ok() || !former.ok())
        throw InvalidDocument(load.ok() ? former.error : load.error);
    auto& form = load.form;
    if (form.invoice_variant == "CORRECTION_INVOICE") // it corrects nothing
        form.invoice_variant = "STANDARD";
    form.doc_number = number;
    // Set up while the form still has the old dates, and followed only when all the new ones are
    // in place. Moved below date_anew, it would see no former dates to start from.
    CountedDates dates(form);
    // This comes before keep_days, which then puts the distance that the source had in place of
    // the general payment term.
    date_anew(form, true, store.get(settings::DUE_DAYS));
    keep_days(form, former.form, &EditorForm::due_date);
    keep_days(form, former.form, &EditorForm::valid_until);
    dates.follow(form); // its terms name these days, too
    take_present_parties(&store, form, load.parties);

    const FormSource fields(form, load.parties, [&] { return object_at(source, "settings"); });
    auto build = SnapshotService(fields).build_snapshot_from_ui(type);
    if (!build.ok())
        throw InvalidDocument(build.error);
    set_document_number(build.snapshot, number);
    return std::move(build.snapshot);
}

// Holds references to the repository and the store, so both must outlive it. The object is meant
// for a single run: its doubts are added to and not cleared.
class Drafting {
public:
    Drafting(SalesRepository& repository, const database::SQLiteStore& store, long long series_id)
        : repository_(repository), store_(store), all_(store), id_(series_id)
    {
    }

    SeriesDraft run(DueCheck due_check)
    {
        const auto series = all_.get_series_template(id_);
        if (!series)
            return {.message = "Serienvorlage nicht gefunden"};
        // A series that is not due leaves no run behind, so asking too early does not count as a
        // failure.
        if (due_check == DueCheck::required && !is_due())
            return {.outcome = Outcome::not_due,
                .message = "Diese Serie ist aktuell nicht fällig oder bereits verarbeitet"};
        const auto type
            = text_or(normalize_doc_type(text_at(*series, "source_doc_type")), DocumentType::INVOICE);
        const auto source = repository_.load_document(type, text_at(*series, "source_doc_id"));
        if (!source) {
            // Noted here because this path returns normally and does not reach the handlers in
            // draft_from_series.
            note_failure("Quelle nicht verfügbar");
            return {.message = fmt::format("Vorlage {} konnte nicht geladen werden", name_of(*series))};
        }
        return store_draft(
            *series, type == DocumentType::INVOICE ? standing_invoice(*source) : *source, type);
    }

    void note_failure(const std::string& reason)
    {
        // This is also called while another failure is being handled. An exception from here would
        // keep the user from reading the first reason, so it only goes to the log.
        try {
            all_.register_series_run(id_, {.status = "failed", .message = reason});
        } catch (const std::exception& error) {
            LOG.warning("Fehlgeschlagener Serienlauf nicht vermerkt: {}", error.what());
        }
    }

private:
    static std::string name_of(const Json& series)
    {
        return first_text(series, {"template_label", "source_doc_number", "source_doc_id"});
    }

    // Asks the list of due series, so that this check and the list follow the same rule.
    bool is_due() const
    {
        return std::ranges::any_of(all_.list_due_series_templates(ALL_DUE),
            [&](const Json& due) { return as_int(get(due, "id")) == id_; });
    }

    // The invoice with which the series began may have been corrected or cancelled since.
    Json standing_invoice(const Json& source)
    {
        // The rows and chains stay in members because reminder_of_last_sum looks the former drafts
        // up in them. The places in the chains are indexes into these rows, so the two must be
        // replaced together.
        const auto& rows = rows_ = repository_.list_invoices_for_archive_strict();
        const auto& chains = chains_ = read_invoice_chains(rows);
        const auto own = std::ranges::find(rows, snapshot_primary_id(source), &ArchiveRow::id);
        if (own == rows.end())
            return source;
        // Finds the place of the invoice that counts now in the chain of the source, which may be
        // the source itself.
        const auto place = chains.standing(static_cast<size_t>(own - rows.begin()));
        if (chains.invoices[place].is_cancelled)
            throw InvalidDocument(fmt::format(
                "Die Rechnung {} ist storniert. Ihre Serie beenden Sie im Workflow: Wählen Sie {} "
                "aus, unter „Serienrechnung“ dann „Als Serie markieren...“, und nehmen Sie den "
                "Haken bei „Serie aktiv“ weg. Soll es weitergehen, markieren Sie ebenso die neue "
                "Rechnung.",
                rows[place].number, own->number));
        // An invoice that changes another without replacing it is not part of the document copied
        // here. The user is told of it, since the draft cannot contain it.
        for (const auto other : chains.members(chains.chain_of(place)))
            if (rows[other].preceding_effect == PrecedingEffect::CHANGES && chains.stands(other))
                doubts_.push_back(fmt::format("Die Rechnung {} ist durch {} geändert. Im Entwurf steht das "
                                              "nicht: Bitte prüfen Sie seine Positionen.",
                    rows[place].number, rows[other].number));
        auto standing = repository_.load_document(DocumentType::INVOICE, rows[place].id);
        // Nothing has taken the place of the source, or the successor cannot be loaded: then the
        // source is used as it is, and no correction is mentioned in the message.
        if (!standing || rows[place].id == own->id)
            return source;
        set_path(*standing, "texts", object_at(source, "texts")); // its own speak of the correction
        correction_ = rows[place].number; // which may have been meant for one month only
        return std::move(*standing);
    }

    SeriesDraft store_draft(const Json& series, const Json& source, const std::string& type)
    {
        const auto number = next_number(repository_, all_, series, source, type);
        auto draft = build_draft(store_, source, type, number);
        // Asked of the source, since the draft has already been given the present parties. A
        // deleted customer does not stop the draft; it becomes a doubt.
        if (const auto written = load_form(source); customer_since(&store_, written).was_deleted)
            doubts_.push_back(fmt::format("Der Kunde {} ist gelöscht.", written.parties.buyer.name));
        SeriesRun run{.status = "created", .created_doc_type = type, .created_doc_id = number};
        long long run_id = 0;
        SaveOptions options{type, ""};
        // Handed to the save so that document and run are entered together. It refers to the local
        // run and run_id, which live until the save has returned, and takes the snapshot id from
        // the stored document, as it is known only then.
        options.together_with = [&](SQLite::Database& db, const Json& stored) {
            run.snapshot_id = text_at(stored, "meta.snapshot_id");
            run_id = enter_series_run(db, id_, run);
        };
        const auto receipt = repository_.save_document_snapshot(draft, options);
        // Still 0 means that the callback never ran. Without a run the period would remain open,
        // so this must not be reported as created.
        if (run_id == 0)
            throw StorageError("Die Datenbank ist nicht erreichbar.");
        all_.audit_series_run(id_, run_id, run);
        // A series without this setting opens its draft; only an explicit no prevents it.
        const bool opens = is_missing(series, "auto_open") || flag_at(series, "auto_open");
        return {.outcome = Outcome::created,
            .message = fmt::format("Serienentwurf {} erstellt{}. Nächster Schritt: {}{}{}", receipt.doc_id,
                correction_.empty() ? "" : " wie die Korrekturrechnung " + correction_, next_step(series),
                reminder_of_last_sum(draft), reminder_of_files(draft)),
            .doc_type = type,
            .doc_id = receipt.doc_id,
            .wants_opening = opens,
            .doubts = join(doubts_, "\n\n")};
    }

    // Who raises the price in one draft finds the former one in the next. A draft that nobody has touched yet
    // says nothing about the ones before it.
    std::string reminder_of_last_sum(const Json& draft) const
    {
        // Looks for the first listed run whose invoice still exists, is not cancelled and says
        // something about the price. With 100 in the template and 120 in that invoice, both sums
        // are told. For a series of other documents the rows are empty, and so is the reminder.
        const auto sum = number_at(draft, "amounts.total_gross");
        for (const Json& run : all_.list_series_runs(id_, ALL_RUNS)) {
            const auto drafted = std::ranges::find(rows_, text_at(run, "created_doc_id"), &ArchiveRow::id);
            if (drafted == rows_.end())
                continue;
            // A corrected invoice is compared by the sum of the one that stands for it now.
            const auto place = chains_.standing(static_cast<size_t>(drafted - rows_.begin()));
            const auto& last = rows_[place];
            // An unissued draft with the same sum is skipped and the search goes on. An issued one
            // with the same sum ends it without a reminder, because that price was really billed.
            if (chains_.invoices[place].is_cancelled || (last.gross == sum && !is_issued(last.status)))
                continue;
            return last.gross == sum
                ? std::string()
                : fmt::format(". Summe wie in der Vorlage: {} {}, zuletzt: {} {}", format_money(sum),
                    document_currency(draft), format_money(last.gross), last.currency);
        }
        return {};
    }

    SalesRepository& repository_;
    const database::SQLiteStore& store_;
    Series all_;
    long long id_;
    std::vector<ArchiveRow> rows_; // all invoices, for a series of them
    InvoiceChains chains_;
    std::vector<std::string> doubts_;
    std::string correction_; // of the template, in whose place it stands
};

}

SeriesDraft draft_from_series(
    SalesRepository& repository, const database::SQLiteStore& store, long long series_id, DueCheck due_check)
{
    // Checked before anything else, and without a failed run, since there is no database to note
    // it in.
    if (!repository.use_db())
        return {.message = "Serienentwurf konnte nicht erstellt werden: Die Datenbank ist nicht erreichbar."};
    Drafting drafting(repository, store, series_id);
    try {
        return drafting.run(due_check);
    } catch (const DuplicateSeriesPeriod&) {
        // This handler stands before the general one, so that a period drafted already gets its
        // own outcome and is not noted as a failed run.
        return {.outcome = Outcome::already_drafted,
            .message
            = "Für diese Fälligkeit wurde bereits ein Entwurf erstellt. Mit „Überspringen“ im Dashboard "
              "geht es mit der nächsten weiter."};
    } catch (const std::exception& error) {
        // The log gets the raw text of the error, while the user and the failed run get the
        // described reason. The outcome of the returned draft is failed by default.
        LOG.error("Serienlauf fehlgeschlagen: {}", error.what());
        const auto reason = database::describe_failure(error);
        drafting.note_failure(reason);
        return {.message = "Serienentwurf konnte nicht erstellt werden: " + reason};
    }
}

}
