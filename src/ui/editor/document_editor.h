#pragma once

#include "sales/form/editor_state.h"
#include "sales/form/snapshot_builder.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/draft_keeper.h"
#include "ui/contracts/mode/team_access.h"
#include "ui/contracts/open_document.h"
#include "ui/contracts/startup_consumer.h"

#include <QWidget>
#include <functional>
#include <memory>

namespace orvedo::sales {
struct SnapshotSaveReceipt;
}

namespace orvedo::ui {

// The tab "Dokumenteditor": one editor for invoices, offers and order confirmations. It keeps the open
// document as a plain record, shows it and takes in what the user types. Everything else that can be done
// with the document stands in files of its own as functions on the editor: saving, PDF, presets, texts,
// attachments.
class DocumentEditor final : public QWidget,
                             public DocumentEditorAccess,
                             public OpenDocument,
                             public RuntimeRepoConsumer,
                             public DocumentsConsumer,
                             public PartyConsumer,
                             public StartupConsumer,
                             public TeamConsumer,
                             public DraftKeeper {
    Q_OBJECT

public:
    explicit DocumentEditor(AppContext& app, QWidget* parent = nullptr);
    ~DocumentEditor() override;

    AppContext& app() const;

    // All that stands in the form now, the positions included.
    const sales::EditorForm& form() const override;
    sales::PartyForms parties() const override;
    // The document as it stands in the form. Every build is a new version.
    sales::SnapshotBuild build_document() const override;
    // What was typed, without the settings that the database holds.
    sales::SnapshotBuild build_without_database() const;
    const sales::EditorState& state() const;

    // The one way to change the form other than by typing: shows the result. The user's changes (a preset, a
    // picked file) mark the document dirty, the program's do not.
    void change_form(
        const std::function<void(sales::EditorForm&)>& change, ChangedBy by = ChangedBy::user) override;
    void set_parties(const sales::PartyForms& parties, ChangedBy by = ChangedBy::user) override;
    // Does nothing without an open document.
    void mark_dirty();
    // Takes in the field that the user is still typing in, as if he had left it.
    void finish_typing();
    // Another type begins with its own texts, and a new document with its own number.
    void change_doc_type(const QString& doc_type);

    // Shows a stored document as it is: open, with its parties, nothing to save.
    void show_document(sales::EditorForm form, const sales::PartyForms& parties);
    void set_saved(const sales::SnapshotSaveReceipt& receipt, const sales::SalesRepository& repository);
    // A save has failed and left this copy.
    void keep_until_saved(const std::filesystem::path& copy);
    // Offers to discard what is unsaved. False when the user keeps it.
    bool start_new_document(bool confirm_discard = true);
    // Offers to save or discard what is unsaved. False when the document stays open.
    bool close_open_document();

    // The lists of presets, customers and companies are read anew.
    void refresh_lists();

    // For other tabs.
    bool has_active_document() const override;
    bool has_unsaved_changes() const override;
    QString current_doc_type() const override;
    QString current_doc_id() const override;
    QString current_doc_number() const override;
    void new_document(const QString& doc_type) override;
    bool open_snapshot(const Json& snapshot) override;
    bool open_draft(const Json& snapshot) override;
    bool open_copy(const Json& snapshot) override;
    bool choose_customer(const QString& customer_number) override;
    bool can_edit() const override;
    bool save() override;
    void save_document() override;
    void generate_pdf() override;
    void close_document() override;
    void add_position() override;
    void reload_default_texts() override;
    bool keep_for_next_start() override;
    QString last_save_dir() const override;

    void on_started() override;
    void on_team_changed() override;
    void on_runtime_repo_rebind() override;
    void on_documents_changed() override;
    void on_parties_changed(ChangedBy by) override;
    void on_customer_chosen(const sales::PartyForms& before) override;
    void on_company_chosen(const sales::PartyForms& before) override;
    void on_company_logo_changed() override;
    void on_party_lists_changed() override;
    bool may_replace_buyer(const parties::PartyKey& customer) const override;

    bool is_saved() const override;

private:
    sales::SnapshotBuild build_with(const std::function<Json()>& settings) const;
    // For another document: its buyer and seller are shown already.
    sales::EditorForm empty_form(const std::string& doc_type, bool with_defaults);
    void show_anew();

    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}
