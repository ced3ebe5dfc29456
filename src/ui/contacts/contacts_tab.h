#pragma once

#include "ui/contacts/contact_commands.h"
#include "ui/contacts/contact_editing.h"
#include "ui/contracts/contacts_access.h"
#include "ui/contracts/latest_read.h"
#include "ui/widgets/lists/own_choices.h"

#include <QTimer>

class QLabel;
class QPushButton;

namespace orvedo::ui {

class ContactFilterBar;
class DocumentListView;
class FinanceCard;
enum class FiguresState;

// Customers and vendors in one list, with what is missing and what is owed.
class ContactsTab final : public QWidget,
                          public ContactsAccess,
                          public ActivationConsumer,
                          public NavigationTarget,
                          public ReceivedDocumentsConsumer,
                          public RuntimeRepoConsumer {
    Q_OBJECT

public:
    explicit ContactsTab(AppContext& app, QWidget* parent = nullptr);
    ~ContactsTab() override;

    void show_contact(ContactType type, const std::string& number) override;
    void create_vendor(const parties::Vendor& prefill, const std::string& incoming_id) override;
    void complete_vendor(const std::string& number, const parties::Vendor& prefill) override;

    void on_tab_activated() override;
    void on_received_document_changed(const std::string& id) override;
    void on_runtime_repo_rebind() override;
    // The way back to the list as it was.
    void apply_navigation_payload(const NavigationPayload& payload) override;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QWidget* build_title_row();
    void build_menus(QPushButton* create, QPushButton* transfer);
    void connect_filters();
    void connect_list();

    void reload();
    void read_figures();
    void show_rows(std::vector<Json> rows);
    void sort_list();
    bool select(const ContactKey& key);
    void show_selection();
    void show_menu(const QPoint& position, const Contact& contact);
    void copy(const std::string& text);
    void say(const QString& text);

    // What the user changed in the filters.
    void take_filters();
    void apply_view(const std::string& name);
    void show_view(const std::string& name, const ContactsSavedView& view);
    // For a jump, also the way back: the user's own view waits until he comes by himself.
    void show_instead(const std::string& name, const ContactsSavedView& view);
    void take_view_back();
    FilterState own_view() const;
    void choose_view(const std::string& name);
    void save_view();
    void rename_view();
    void delete_view();
    void change_views(
        const std::function<void(ContactsSavedViews&)>& change, const std::string& next, const QString& done);

    void edit_selected();
    void show_saved(const std::optional<ContactKey>& saved, const QString& message);
    ContactsSavedView view_showing(const ContactKey& key) const;
    void list_contact(const ContactKey& key);
    void import(const ContactVariant& variant);
    const Contact* selected() const;
    const Contact& contact_of(const Json& row) const;
    NavigationPayload state() const;

    AppContext& app_;
    ContactEditing editing_;
    ContactCommands commands_;

    ContactsSavedView view_; // what the filters say
    ContactsSavedView shown_view_; // the one by which the list was filled last
    ContactsSavedViews views_;
    std::string view_name_ = ACTIVE_CUSTOMERS;
    OwnChoices own_;
    std::optional<int> sent_in_; // the visit that a jump, or the way back, has begun

    // Workers read them while the next ones are loaded.
    std::shared_ptr<const std::vector<Contact>> contacts_ = std::make_shared<std::vector<Contact>>();
    std::shared_ptr<const ContactFigures> figures_;
    FiguresState figures_state_;
    std::optional<ContactKey> wanted_; // to be selected after the next reload

    ContactFilterBar* filters_;
    DocumentListView* list_;
    FinanceCard* card_;
    QLabel* count_;
    QLabel* status_; // what was done last
    QTimer reload_timer_;
    LatestRead list_reader_;
    LatestRead figures_reader_;
};

}
