/*
 * Frames the e-invoice pages with two tab bars, a row of creation choices and a page stack, all
 * following one EInvoiceFrameState. Other parts of the program reach the widget through the
 * contract interfaces it implements, to open a view, hand over a file or finding, or announce a
 * change. The pages come from the factories given to the constructor, and those already made are
 * kept by view in built_.
 */
#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/einvoice_pages.h"
#include "ui/contracts/open_document.h"
#include "ui/contracts/party_access.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/einvoice/cards/form_choices.h"
#include "ui/einvoice/frame_state.h"

#include <QWidget>

class QComboBox;
class QDialog;
class QHBoxLayout;
class QStackedWidget;
class QTabBar;

namespace orvedo::ui {

class EInvoiceForm;

// The tab "E-Rechnung": the form of the open invoice, received invoices and validators. A page is built when
// it is shown for the first time.
class EInvoiceTab final : public QWidget,
                          public EInvoiceAccess,
                          public NavigationTarget,
                          public OpenDocumentConsumer,
                          public PartyConsumer,
                          public RuntimeRepoConsumer,
                          public UnsavedWork,
                          public ReceivedDocumentsConsumer {
public:
    EInvoiceTab(AppContext& app, EInvoicePages pages, QWidget* parent = nullptr);

    void open_view(EInvoiceView view) override;
    std::string subtab() const override;
    void validate_file(const std::filesystem::path& file, bool start) override;
    void show_findings(const einvoice::ZugferdFindings& findings) override;
    void show_check(
        EInvoiceView validator, const std::filesystem::path& file, const einvoice::FileCheck& check) override;
    bool open_received(const std::string& id) override;
    void open_bundle_window() override;
    void open_pack_window() override;

    void apply_navigation_payload(const NavigationPayload& payload) override;
    void on_open_document_changed() override;
    bool confirm_leaving(const QString& action_name) override;
    // The answers given inline are fixed: the tab counts as part of the document, does nothing
    // when parties change, and does not object to another buyer.
    bool is_of_document() const override { return true; }
    void on_parties_changed(ChangedBy /*by*/) override { }
    void on_party_lists_changed() override;
    bool may_replace_buyer(const parties::PartyKey&) const override { return true; }
    void on_runtime_repo_rebind() override;
    void on_received_document_changed(const std::string& id) override;

private:
    QWidget* build_bar();
    QWidget* build_creation_choices();
    // Shows what the state says and remembers it for the next start.
    void show_state();
    void choose_area(int index);
    void choose_view(int index);
    void choose_syntax();
    void check_cii();
    void refresh_after(QDialog* window);
    QWidget* page(EInvoiceView view);
    QWidget* build_page(EInvoiceView view);
    template <class Interface>
    std::vector<Interface*> built_pages() const;

    // Held by reference, so the context has to outlive the tab.
    AppContext& app_;
    EInvoicePages factories_;
    FormChoices choices_;
    EInvoiceFrameState state_;
    // A second frame state beside state_. EInvoiceFrameState compares member by member, so one ==
    // covers the area and all three views.
    EInvoiceFrameState saved_;
    // Areas without a page are left out, so a position in this list need not equal the numeric
    // value of the area.
    std::vector<EInvoiceArea> areas_; // those with any page

    QTabBar* area_tabs_;
    QWidget* creation_choices_;
    QComboBox* profile_;
    QWidget* syntax_box_;
    QComboBox* syntax_;
    QTabBar* view_tabs_;
    QStackedWidget* pages_;
    // Null until the form has been made, so it needs a test before use.
    EInvoiceForm* form_ = nullptr;
    std::map<EInvoiceView, QWidget*> built_;
};

}
