#include "ui/masterdata/master_data_tab.h"

#include "database/store.h"
#include "foundation/settings/ui_texts.h"
#include "sales/form/present_parties.h"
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
#include <algorithm>

namespace orvedo::ui {

namespace {

bool has_typed_buyer(const sales::PartyForms& forms)
{
    return forms.buyer != forms.filled_buyer.database;
}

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
    const auto typed
        = [this] { tell_neighbours([](PartyConsumer& tab) { tab.on_parties_changed(ChangedBy::user); }); };
    customers_ = std::make_unique<CustomerActions>(*this, forms_, [this] { take_typed_buyer(); });
    companies_ = std::make_unique<CompanyActions>(*this, forms_, typed);

    auto* title
        = make_label(to_qt(ui_texts::t("tab_titles.masterdata", "Stammdaten pflegen")), TextRole::page_title);
    title->setFixedHeight(TITLE_ROW_HEIGHT);
    title->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, 0);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(title);
    column->addWidget(build_page(), 1);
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

const sales::PartyForms& MasterDataTab::party_forms() const
{
    if (!enters_other_ || !has_open_document())
        return forms_;
    document_forms_ = forms_;
    copy_buyer(document_forms_, document_buyer_);
    return document_forms_;
}

void MasterDataTab::enter_other_customer()
{
    is_own_buyer_ = false;
    enters_other_ = has_open_document() && document_buyer_.buyer != sales::BuyerForm();
}

// Another number is another customer; that of a new one is typed letter by letter.
void MasterDataTab::take_typed_buyer()
{
    const auto& number = document_buyer_.filled_buyer.database.customer_number;
    if (!enters_other_ && !number.empty() && forms_.buyer.customer_number != number)
        enter_other_customer();
    is_own_buyer_ = !shows_document_buyer();
    if (enters_other_)
        return;
    document_buyer_ = forms_;
    tell_neighbours([](PartyConsumer& tab) { tab.on_parties_changed(ChangedBy::user); });
}

void MasterDataTab::set_party_forms(const sales::PartyForms& forms)
{
    companies_->put_aside(forms);
    put_buyer_aside(forms);
    choose_buyer();
    change_forms([&](sales::PartyForms& shown) { shown = forms; }, ChangedBy::program);
}

// Who was typed and saved is in the lists when a document has been looked at.
void MasterDataTab::put_buyer_aside(const sales::PartyForms& next)
{
    if (is_own_buyer_)
        own_buyers_.push_back(forms_);
    if (next.buyer != sales::BuyerForm())
        std::erase_if(own_buyers_, [](const auto& own) { return !has_typed_buyer(own); });
}

void MasterDataTab::show_own_forms()
{
    companies_->reload();
    if (!own_buyers_.empty())
        show_own_buyer();
}

// Who enters a customer first and then starts a document wants it for him: for the last one, if there are
// several.
void MasterDataTab::show_own_buyer()
{
    auto own = std::move(own_buyers_.back());
    own_buyers_.pop_back();
    customers_->refill(own);
    change_forms([&](sales::PartyForms& forms) { copy_buyer(forms, own); }, ChangedBy::program);
    is_own_buyer_ = true;
    // Told when the document is open, which then has something to save.
    QTimer::singleShot(0, this, guarded("typed_buyer", [this] {
        if (!is_own_buyer_ || !shows_document_buyer())
            return;
        is_own_buyer_ = false;
        auto before = forms_;
        fill_customer(before, {});
        tell_neighbours([&](PartyConsumer& tab) {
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
    customers_->panel()->enter();
}

void MasterDataTab::show_company_form()
{
    companies_->panel()->enter();
}

void MasterDataTab::on_customers_stored(const parties::PartyKey& customer)
{
    customers_->refresh_database_list(customer);
    bool may_replace = !customer.empty() && !(is_own_buyer_ && has_typed_buyer(forms_));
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
        document_buyer_.selected_customer_id.clear();
        for (auto& own : own_buyers_)
            own.selected_customer_id.clear();
    }
    customers_->refresh_lists();
    companies_->refresh_lists();
    companies_->load_start_profile_if_empty();
}

bool MasterDataTab::confirm_leaving(const QString& action_name)
{
    const bool has_customer
        = (is_own_buyer_ && has_typed_buyer(forms_)) || std::ranges::any_of(own_buyers_, has_typed_buyer);
    const bool has_company = companies_->has_unsaved();
    if (!has_customer && !has_company)
        return true;
    const QString unsaved = !has_company ? "Kundendaten"
        : !has_customer                  ? "Firmendaten"
                                         : "Kunden- und Firmendaten";
    const bool goes_on = notify_confirm(action_name,
        "Unter „Stammdaten“ stehen " + unsaved
            + ", die nicht gespeichert sind.\n\nOhne Speichern fortfahren?",
        this, {.loses_data = true});
    if (!goes_on)
        app_.show_neighbour<PartyAccess>();
    return goes_on;
}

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
    if (!enters_other_)
        document_buyer_ = forms_;
    show_record();
    tell_neighbours([by](PartyConsumer& tab) { tab.on_parties_changed(by); });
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

bool MasterDataTab::has_open_document() const
{
    auto* editor = app_.document_editor();
    return editor && editor->document().has_active_document();
}

}
