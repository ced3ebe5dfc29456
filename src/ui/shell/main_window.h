#pragma once

#include "ui/contracts/app_context.h"
#include "ui/shell/tab_host.h"

#include <future>
#include <memory>

namespace orvedo::ui {

class EInvoiceAccess;
enum class EInvoiceView;
class ModeControl;
class ShortcutMap;

// The main window, once for the whole process. It owns the services and joins the parts of the window; each
// of them stands in a file of its own.
class App final : public QWidget, public AppContext {
    Q_OBJECT

public:
    // Shows a splash, opens the database and builds the tabs; throws when one of them is needed and fails.
    // `appdata` is a preparation of the user's folder that runs already.
    explicit App(const TabFactories& factories, std::shared_future<void> appdata = {});
    ~App() override;

    // For the parts that are attached after the window stands.
    ModeControl& mode_control();

    // Called by nothing yet.
    ShortcutMap& shortcuts();

    // Nobody is there to answer questions: what is typed waits for the next start.
    void end_unasked();

    using AppContext::ensure_shared_db_write_allowed;
    bool ensure_shared_db_write_allowed(const std::string& action_label) override;
    bool ensure_shared_db_write_allowed(const QString& action_label, QWidget* parent) override;
    bool may_write() const override;
    std::shared_ptr<const database::MultiUserState> multi_user_state() const override;

    database::Repositories& repositories() override;
    UiDispatcher& dispatcher() override;
    SharedServices* shared_services() override;
    ModeAccess* mode_access() override;
    TeamAccess* team() override;
    void notify(const QString& message, Notice level) override;
    bool confirm_discard_if_needed(const QString& action_name) override;
    bool show_tab(const QWidget& tab) override;
    Navigation& navigation() override;
    void open_erechnung_tab(const QString& view) override;
    void open_validator_for_file(const std::filesystem::path& xml_path, bool auto_validate) override;
    void open_zugferd_validator_with_artifacts(const einvoice::ZugferdFindings& findings) override;
    QString current_tab() const override;
    int visit() const override;
    std::vector<QWidget*> tab_widgets() const override;
    void refresh_document_status() override;
    void documents_changed() override;
    void new_invoice(const QString& doc_type, bool confirm_discard) override;
    bool open_document(const QString& doc_type, const QString& doc_id) override;
    QString pdf_language() const override;
    void set_pdf_language(const QString& language) override;
    QString resolve_default_export_dir(const QString& fallback) override;
    void open_file(const QString& path) override;
    bool ensure_startup_warmup() override;
    DocumentEditorAccess* document_editor() override;

    // A main tab by its label, which older names with an emoji stand for too. False when there is none.
    bool select_tab(const QString& label);
    // The same, and tells the tab what to show there.
    bool open_tab(const QString& label, const NavigationPayload& payload);
    QWidget* tab_widget(const QString& label) const;

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    struct Parts;

    void open_database(std::shared_future<void> appdata);
    void build_window(const TabFactories& factories);
    void connect_parts();
    void bind_shortcuts();
    void show_instead_of_splash();
    void ask_questions();
    void tell_damage();
    void enter_tab(const QString& label);
    EInvoiceAccess* show_einvoice(EInvoiceView view);
    void change_pdf_language();
    void show_help();
    void clean_up();

    std::unique_ptr<Parts> parts_;
};

}
