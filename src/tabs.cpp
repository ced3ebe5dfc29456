/*
 * Ties the titles of the main tabs to the widgets that fill them. The table holds functions, so no
 * tab is built before its function is called with the application context and a parent. The tabs
 * for e-invoices, finance and settings also receive functions for pages or cards from other
 * folders. This is the place where those folders meet.
 */
#include "tabs.h"

#include "ui/archive/archive_tab.h"
#include "ui/contacts/contacts_tab.h"
#include "ui/dashboard/dashboard_tab.h"
#include "ui/editor/document_editor.h"
#include "ui/einvoice/einvoice_tab.h"
#include "ui/exports/export_tab.h"
#include "ui/finance/dunning/dunning_view.h"
#include "ui/finance/incoming/receipts_page.h"
#include "ui/finance/payments/finance_tab.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/review/kosit_page.h"
#include "ui/review/received_page.h"
#include "ui/review/zugferd_page.h"
#include "ui/settings/settings_tab.h"
#include "ui/settings/team_card.h"
#include "ui/workflow/workflow_tab.h"

namespace orvedo {

namespace {

// Returns the base class, as the finance tab is handed a function and not a particular page. No
// parent is passed here, unlike for the main tabs.
ui::FinancePage* reminders(ui::AppContext& app)
{
    return new ui::DunningView(app);
}

// The same class also serves as the inbox of the e-invoice tab. The mode tells the two apart, and
// each call makes a page of its own.
ui::FinancePage* receipts(ui::AppContext& app)
{
    return new ui::ReceiptsPage(app, ui::ReceiptsMode::books);
}

ui::SettingsCard* team_card(ui::AppContext& app)
{
    return new ui::TeamCard(app);
}

// The pages of the tab "E-Rechnung" that stand in a folder of their own.
ui::EInvoicePages einvoice_pages()
{
    using ui::EInvoiceView;
    // Each entry goes by its view, not by its position. The two kinds of received invoices share
    // one class and differ only in the kind passed to it. A view that is not listed gets no page
    // from here.
    return {
        {EInvoiceView::inbox,
            [](ui::AppContext& app) { return new ui::ReceiptsPage(app, ui::ReceiptsMode::inbox); }},
        {EInvoiceView::incoming_xrechnung,
            [](ui::AppContext& app) {
                return new ui::ReceivedInvoicePage(app, ui::ReceivedKind::xrechnung);
            }},
        {EInvoiceView::incoming_zugferd,
            [](ui::AppContext& app) { return new ui::ReceivedInvoicePage(app, ui::ReceivedKind::zugferd); }},
        {EInvoiceView::kosit_validator, [](ui::AppContext& app) { return new ui::KositPage(app); }},
        {EInvoiceView::zugferd_validator, [](ui::AppContext& app) { return new ui::ZugferdPage(app); }},
    };
}

}

// The title tells which tab a function belongs to. Whoever changes one here must change it
// wherever else the tab goes by that name, or the tab counts as missing.
ui::TabFactories tabs()
{
    return {
        {"Dashboard", [](ui::AppContext& app, QWidget* parent) { return new ui::DashboardTab(app, parent); }},
        {"Dokumenteditor",
            [](ui::AppContext& app, QWidget* parent) { return new ui::DocumentEditor(app, parent); }},
        {"Kontakte", [](ui::AppContext& app, QWidget* parent) { return new ui::ContactsTab(app, parent); }},
        {"Stammdaten",
            [](ui::AppContext& app, QWidget* parent) { return new ui::MasterDataTab(app, parent); }},
        {"E-Rechnung",
            [](ui::AppContext& app, QWidget* parent) {
                // The table of pages is made anew whenever this tab is built, so nothing static
                // has to be kept alive for it.
                return new ui::EInvoiceTab(app, einvoice_pages(), parent);
            }},
        {"Finanzen",
            [](ui::AppContext& app, QWidget* parent) {
                // The fields are named, so that the two functions, which have the same signature,
                // cannot be mixed up unnoticed.
                return new ui::FinanceTab(app, {.dunning = reminders, .incoming = receipts}, parent);
            }},
        {"Export", [](ui::AppContext& app, QWidget* parent) { return new ui::ExportTab(app, parent); }},
        {"Workflow", [](ui::AppContext& app, QWidget* parent) { return new ui::WorkflowTab(app, parent); }},
        {"Archiv", [](ui::AppContext& app, QWidget* parent) { return new ui::ArchiveTab(app, parent); }},
        {"Einstellungen",
            [](ui::AppContext& app, QWidget* parent) {
                return new ui::SettingsTab(app, {team_card}, parent);
            }},
    };
}

}
