/*
 * Keeps two records of a buyer and a seller, one for the document and one for the fields, and
 * moves changes between them and the neighbouring tabs. A change normally runs through
 * change_forms: it alters the field record, redraws both halves, lets each half copy its party
 * into the document record, then tells the neighbours. A half that shows a party beside the
 * document copies nothing, so the two records may differ for a while. change_document takes the
 * shorter path and leaves the fields alone. Neighbours are told last, because they read the
 * document record through party_forms.
 */
#include "ui/masterdata/master_data_tab.h"

#include "database/store.h"
#include "foundation/settings/ui_texts.h"
#include "sales/parties/present_parties.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/masterdata/company_actions.h"
#include "ui/masterdata/customer_actions.h"
#include "ui/masterdata/party_panel.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/scroll_page.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QTimer>

namespace orvedo::ui {

namespace {

// Gives an empty path while no database is open, so opening or closing one counts as a change of
// path too.
std::filesystem::path bound_database(AppContext& app)
{
    const auto repo = app.repositories().repo();
    return repo ? repo->db_path() : std::filesystem::path();
}

}

MasterDataTab::MasterDataTab(AppContext& app, QWidget* parent)
    : QWidget(parent), app_(app), database_(bound_database(app))
{
    setObjectName("masterdata");
    // Both halves work on forms_ by reference and own the panels that build_page lays out, so they
    // must exist before the page is built.
    customers_ = std::make_unique<CustomerActions>(*this, forms_);
    companies_ = std::make_unique<CompanyActions>(*this, forms_);

    auto* title
        = make_label(to_qt(ui_texts::t("tab_titles.masterdata", "Stammdaten pflegen")), TextRole::page_title);
    title->setFixedHeight(TITLE_ROW_HEIGHT);
    title->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, 0);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(title);
    column->addWidget(build_page(), 1);
    // Comes before show_record, so that the first drawing already includes whatever profile was
    // loaded.
    companies_->load_start_profile();
    show_record();
}

MasterDataTab::~MasterDataTab() = default;

QWidget* MasterDataTab::build_page()
{
    auto* page = new ScrollPage;
    page->column()->addWidget(customers_->panel());
    page->column()->addWidget(companies_->panel());
    page->column()->addStretch();
    return page;
}

// Rearranges only when the number of columns changes: dragging the window from 1000 to 1100 pixels
// stays at two and returns early. columns_ starts at 0, which layout_columns does not return, so
// the first resize gets through.
void MasterDataTab::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    const int columns = layout_columns(width());
    if (std::exchange(columns_, columns) == columns)
        return;
    customers_->panel()->arrange(columns);
    companies_->panel()->arrange(columns);
}

void MasterDataTab::show_record()
{
    customers_->show_record();
    companies_->show_record();
}

void MasterDataTab::set_party_forms(const sales::PartyForms& forms)
{
    // Both halves put their typed data aside first, since the change below overwrites the whole
    // field record. Each half gets the new forms to decide by.
    customers_->put_aside(forms);
    companies_->put_aside(forms);
    change_forms([&](sales::PartyForms& shown) { shown = forms; }, ChangedBy::program);
}

void MasterDataTab::show_own_forms()
{
    // The zero timer below runs once control is back in the event loop, after the caller has
    // finished. With this tab as its context, it does not fire if the tab is gone by then.
    companies_->show_own();
    customers_->show_own();
    // Only then is it known whether a document has been begun.
    QTimer::singleShot(0, this, guarded("own_forms", [this] {
        companies_->hand_over();
        companies_->show_unsaved();
        if (!customers_->hand_over())
            return;
        // Neighbours get the record as it was before the choice: a copy of the present parties,
        // filled with an empty customer. The document record itself stays as it is.
        auto before = document_;
        fill_customer(before, {});
        tell_neighbours([&](PartyConsumer& tab) { // it has something to save
            tab.on_parties_changed(ChangedBy::user);
            tab.on_customer_chosen(before);
        });
    }));
}

std::vector<parties::PartyEntry> MasterDataTab::customers() const
{
    return customers_->entries();
}

std::vector<parties::PartyEntry> MasterDataTab::companies() const
{
    return companies_->entries();
}

void MasterDataTab::select_customer(const parties::PartyKey& customer)
{
    customers_->select(customer);
}

void MasterDataTab::select_company(const parties::PartyKey& company)
{
    companies_->select(company);
}

void MasterDataTab::show_customer_form()
{
    customers_->show_document();
    customers_->panel()->enter();
}

void MasterDataTab::show_company_form()
{
    companies_->show_document();
    companies_->panel()->enter();
}

// Each neighbour hears of the new lists, but the stored customer is selected only if the key is
// not empty, the fields hold nothing unsaved and no neighbour objects. After the first objection
// the && skips the question for the rest, though not the news. Selecting waits until the round is
// over.
void MasterDataTab::on_customers_stored(const parties::PartyKey& customer)
{
    customers_->refresh_database_list(customer);
    bool may_replace = !customer.empty() && !customers_->shows_unsaved();
    tell_neighbours([&](PartyConsumer& tab) {
        tab.on_party_lists_changed();
        may_replace = may_replace && tab.may_replace_buyer(customer);
    });
    if (may_replace)
        customers_->select(customer);
}

void MasterDataTab::on_runtime_repo_rebind()
{
    // Another database has other rows.
    if (const auto bound = bound_database(app_); std::exchange(database_, bound) != bound) {
        forms_.selected_customer_id.clear();
        document_.selected_customer_id.clear();
        customers_->forget_rows();
    }
    customers_->refresh_lists();
    companies_->refresh_lists();
    companies_->load_start_profile_if_empty();
}

// Returns true when the action may go on. has_unsaved also counts data put aside, which the user
// may not see at the moment; after a "no" such data are brought back into the fields and this tab
// comes to the front.
bool MasterDataTab::confirm_leaving(const QString& action_name)
{
    const bool has_customer = customers_->has_unsaved();
    const bool has_company = companies_->has_unsaved();
    if (!has_customer && !has_company)
        return true;
    const QString unsaved = !has_company ? "Kundendaten"
        : !has_customer                  ? "Firmendaten"
                                         : "Kunden- und Firmendaten";
    if (may_lose(action_name, unsaved))
        return true;
    customers_->show_unsaved();
    companies_->show_unsaved();
    app_.show_neighbour<PartyAccess>();
    return false;
}

bool MasterDataTab::may_lose(const QString& title, const QString& data)
{
    return notify_confirm(title,
        "Unter „Stammdaten“ stehen " + data + ", die nicht gespeichert sind.\n\nOhne Speichern fortfahren?",
        this, {.loses_data = true});
}

// Throwing spares the callers a null check; inside attempt the exception becomes a message for the
// user.
std::shared_ptr<database::SQLiteStore> MasterDataTab::store() const
{
    auto repo = app_.repositories().repo();
    if (!repo)
        throw std::runtime_error("Es ist keine Datenbank geöffnet");
    return repo;
}

bool MasterDataTab::may_write()
{
    return app_.ensure_shared_db_write_allowed(QString("Stammdaten speichern"), this);
}

void MasterDataTab::change_forms(const std::function<void(sales::PartyForms&)>& change, ChangedBy by)
{
    change(forms_);
    show_record();
    take_forms(by);
}

// Neighbours are told even if neither half gave anything to the document, so a call is no proof
// that the parties differ.
void MasterDataTab::take_forms(ChangedBy by)
{
    customers_->give_to(document_);
    companies_->give_to(document_);
    tell_neighbours([by](PartyConsumer& tab) { tab.on_parties_changed(by); });
}

// Used when the document must change while the user's typing stays in the fields. The neighbours
// hear of it as a change by the user.
void MasterDataTab::change_document(const std::function<void(sales::PartyForms&)>& change)
{
    change(document_);
    tell_neighbours([](PartyConsumer& tab) { tab.on_parties_changed(ChangedBy::user); });
}

void MasterDataTab::tell_neighbours(const std::function<void(PartyConsumer&)>& news) const
{
    for (auto* consumer : app_.neighbours<PartyConsumer>())
        news(*consumer);
}

void MasterDataTab::tell_lists_changed() const
{
    tell_neighbours([](PartyConsumer& tab) { tab.on_party_lists_changed(); });
}

void MasterDataTab::attempt(const QString& failure, const std::function<void()>& operation)
{
    ui::attempt(this, {"Fehler", failure}, operation);
}

// False as well while there is no editor at all, so after a true result document_editor() can be
// used without another check.
bool MasterDataTab::has_open_document() const
{
    auto* editor = app_.document_editor();
    return editor && editor->document().has_active_document();
}

}
