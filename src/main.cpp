#include "foundation/startup.h"
#include "pdf/export/render_job.h"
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
#include "ui/multiuser/team_desk.h"
#include "ui/review/kosit_page.h"
#include "ui/review/received_page.h"
#include "ui/review/zugferd_page.h"
#include "ui/settings/settings_tab.h"
#include "ui/settings/team_card.h"
#include "ui/shell/application.h"
#include "ui/shell/error_capture.h"
#include "ui/workflow/workflow_tab.h"

using namespace orvedo;

namespace {

ui::FinancePage* reminders(ui::AppContext& app)
{
    return new ui::DunningView(app);
}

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

// What each main tab shows. A tab that is missing here stands as a page that says what it is for.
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
                return new ui::EInvoiceTab(app, einvoice_pages(), parent);
            }},
        {"Finanzen",
            [](ui::AppContext& app, QWidget* parent) {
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

int main(int argc, char** argv)
{
    // Renders one document and ends, also while the program is open.
    if (const auto job = pdf::render_job_argument({argv, argv + argc}))
        return pdf::run_render_job(*job);
    if (!prepare_start())
        return 0;
    ui::install_error_capture();
    ui::Application application(argc, argv);
    ui::run(tabs(), ui::install_team_desk);
    return 0;
}
