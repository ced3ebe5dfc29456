/*
 * Draws a free document number from the numbering rules and the repository, and replaces it later
 * as long as it is only a proposal. doc_number and proposed_number are set together, and their
 * being equal marks the proposal. numbered_day keeps the document date of the last attempt, by
 * which renew_number_of_day sees whether there is anything to do.
 */
#include "ui/editor/document_number.h"

#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/steps/free_number.h"
#include "sales/store/sales_repository.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("document_editor");

// The customer number comes from the parties, the rest from the form. Drawing a number and
// checking one both use this, so they read the same values.
sales::NumberingContext numbering_context(const ShownDocument& shown)
{
    const auto& form = shown.form();
    sales::NumberingContext context;
    context.doc_type = to_lower(form.current_doc_type);
    context.customer_number = shown.parties().buyer.customer_number;
    context.tool_number = form.tool_number;
    context.project_number = form.project_ref;
    context.date_issue = trimmed(form.doc_date);
    context.source_offer = trimmed(form.source_offer);
    return context;
}

// Does not fail when no number is free: the user is warned and a makeshift number is returned, so
// generate_number still fills the field and returns true.
std::string find_free_number(ShownDocument& shown, const sales::SalesRepository& repository)
{
    const auto& form = shown.form();
    const auto former = text_or(trimmed(form.invoice_preceding_number), trimmed(form.doc_number));
    const auto context = numbering_context(shown);
    if (auto free = sales::next_free_number(repository, context, former))
        return *free;
    notify_warning("Nummerierung",
        "Die generierte Nummer '" + to_qt(sales::shared_numbering().get_next_counter_preview(context))
            + "' existiert bereits.\n\nEs konnte keine freie Folgenummer gefunden werden.\nBitte prüfen Sie "
              "die Nummerierungskonfiguration.",
        shown.window());
    return sales::makeshift_number(form.current_doc_type);
}

}

bool generate_number(ShownDocument& shown)
{
    // Noted before the attempt, so a failed one counts too: leaving the date field again with the
    // same day does not repeat the error.
    shown.record().numbered_day = shown.form().doc_date;
    try {
        const auto repository = shown.app().repositories().sales_repo();
        // The throw goes to the handler below, so a missing repository ends with a message, false
        // and an unchanged number.
        if (!repository)
            throw std::runtime_error("Es ist keine Datenbank geöffnet.");
        const auto number = find_free_number(shown, *repository);
        if (sales::shared_numbering().defaults_apply())
            notify_warning("Nummerierung",
                "Ihre Einstellungen der Nummerierung lassen sich zurzeit nicht lesen. Die Nummer folgt der "
                "Standardvorlage: "
                    + to_qt(number),
                shown.window());
        shown.change_form([&](sales::EditorForm& form) { form.doc_number = form.proposed_number = number; });
        return true;
    } catch (const std::exception& error) {
        LOG.error("Fehler beim Generieren der Nummer: {}", error.what());
        notify_error("Nummerierung",
            QString("Es konnte nicht geprüft werden, welche Nummern frei sind:\n%1").arg(error.what()),
            shown.window());
        return false;
    }
}

void renew_proposed_number(ShownDocument& shown)
{
    const auto& form = shown.form();
    // The number stays if none was proposed, if the user typed another, or if the document was
    // already saved.
    if (form.proposed_number.empty() || form.doc_number != form.proposed_number
        || !form.last_saved_snapshot_id.empty())
        return;
    // With "A-7-" before and nothing after, "A-7-012" stays. If another customer makes it "A-8-",
    // the number no longer fits and a new one is drawn.
    const auto frame = sales::shared_numbering().frame(numbering_context(shown));
    if (!form.doc_number.starts_with(frame.before) || !form.doc_number.ends_with(frame.after))
        generate_number(shown);
}

void renew_number_of_day(ShownDocument& shown)
{
    if (shown.form().doc_date != shown.form().numbered_day)
        renew_proposed_number(shown);
}

}
