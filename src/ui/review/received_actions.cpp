/*
 * Carries out what the user decides about a received invoice and opens its vendor or its XML. Both
 * decisions go through decide(), which gets a store to write to, runs the given function and shows
 * a refusal or a failure as a warning. The two vendor functions note the way back and then hand
 * over to the contacts. Documents come by value, so they stay valid when the page moves on to
 * another one.
 */
#include "ui/review/received_actions.h"

#include "database/failure_text.h"
#include "einvoice/incoming/active_content.h"
#include "foundation/log.h"
#include "platform/desktop.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/contacts_access.h"
#include "ui/contracts/store_for_writing.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("received_invoices");

using Decide
    = std::string (*)(const database::SQLiteStore& store, const std::string& id, const std::string& source);

// The decision may be refused, since the stored state counts, and storing it may fail.
void decide(
    AppContext& app, QWidget* window, const ReceivedDocument& document, const QString& action, Decide decide)
{
    const auto store = store_for_writing(app, action, window);
    if (!store)
        return;
    // Empty means that the decision went through. A refusal and an exception both become text
    // here, so the one warning at the end covers both.
    std::string refusal;
    try {
        refusal = decide(
            *store, document.id, document.is_pdf() ? "incoming_zugferd_single" : "incoming_xrechnung_single");
    } catch (const std::exception& error) {
        LOG.error("{}: {}", from_qt(action), error.what());
        refusal = "Die Entscheidung wurde nicht gespeichert: " + database::describe_failure(error);
    }
    if (!refusal.empty())
        notify_warning(action, to_qt(refusal), window);
}

void push_way_back(AppContext& app, const ReceivedDocument& document)
{
    app.push_way_back({{"target_outer_tab", "Eingangsrechnungen"},
        {"target_subtab", document.is_pdf() ? "ZUGFeRD" : "XRechnung"}, {"incoming_id", document.id}});
}

}

void release_for_finance(AppContext& app, QWidget* window, ReceivedDocument document)
{
    decide(app, window, document, "Für Finanzen freigeben", einvoice::accept_for_finance);
}

void reject_for_finance(AppContext& app, QWidget* window, ReceivedDocument document)
{
    decide(app, window, document, "Für Finanzen ablehnen",
        [](const database::SQLiteStore& store, const std::string& id, const std::string& source) {
            return einvoice::reject_for_finance(store, id, source);
        });
}

void open_vendor(AppContext& app, ReceivedDocument document)
{
    auto* contacts = app.ask_neighbour<ContactsAccess>();
    if (!contacts)
        return;
    // Pushed only once the contacts are known to be there; otherwise a way back would be left
    // behind for a jump that never took place.
    push_way_back(app, document);
    contacts->show_contact(ContactType::vendor, document.known_vendor);
}

void take_over_vendor(AppContext& app, ReceivedDocument document)
{
    auto* contacts = app.ask_neighbour<ContactsAccess>();
    if (!contacts)
        return;
    push_way_back(app, document);
    contacts->create_vendor(document.vendor, document.id);
}

void open_foreign_xml(AppContext& app, std::filesystem::path xml, QWidget* window)
{
    // Starts as true, so the file is opened only after the check has said that it holds nothing
    // active.
    bool is_active = true;
    run_with_progress(window, "Datei wird gelesen …", [&] { is_active = einvoice::may_run_scripts(xml); });
    if (!is_active)
        return app.open_file(to_qt(xml));
    app.notify("Die Datei kann aktive Inhalte haben: Sie wird nur im Ordner gezeigt.", Notice::info);
    platform::show_in_folder(xml);
}

}
