/*
 * Joins the open document, its field binding, autosave and the view into one widget that is
 * reached through several interfaces. The access interface gives commands such as opening, saving
 * and closing; the consumer interfaces bring news of the repository, documents, parties, start and
 * team. Both kinds work on the same document_, and calls that need nothing more go straight to it.
 */
#pragma once

#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/mode/team_access.h"
#include "ui/contracts/startup_consumer.h"
#include "ui/editor/autosave.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/look/form_binding.h"

#include <QWidget>

namespace orvedo::ui {

class EditorView;

// The tab "Dokumenteditor": one editor for invoices, offers and order confirmations. Here the program's other
// parts meet the open document; what can be done with it stands in files of its own as functions on it:
// saving, PDF, presets, texts, attachments.
class DocumentEditor final : public QWidget,
                             public DocumentEditorAccess,
                             public RuntimeRepoConsumer,
                             public DocumentsConsumer,
                             public PartyConsumer,
                             public StartupConsumer,
                             public TeamConsumer {
    Q_OBJECT

public:
    explicit DocumentEditor(AppContext& app, QWidget* parent = nullptr);
    ~DocumentEditor() override;

    // The document belongs to the editor, so the reference must not be kept longer than the editor
    // lives.
    ShownDocument& document() override { return document_; }

    void new_document(const QString& doc_type) override;
    bool open_snapshot(const Json& snapshot) override { return document_.open_snapshot(snapshot); }
    bool open_draft(const Json& snapshot) override;
    bool open_copy(const Json& snapshot) override { return document_.open_copy(snapshot); }
    bool choose_customer(const QString& customer_number) override;
    bool save() override;
    void generate_pdf() override;
    void close_document() override;
    void drop_document() override;
    void add_position() override;
    void reload_default_texts() override;
    std::string keep_for_next_start() override;

    void on_started() override;
    void on_team_changed() override;
    void on_runtime_repo_rebind() override;
    void on_documents_changed() override { document_.follow_stored_version(); }
    void on_parties_changed(ChangedBy by) override { document_.parties_changed(by); }
    void on_customer_chosen(const sales::PartyForms& before) override;
    void on_company_chosen(const sales::PartyForms& before) override;
    void on_company_logo_changed() override;
    void on_party_lists_changed() override { document_.refresh_lists(); }
    bool may_replace_buyer(const parties::PartyKey& customer) const override;

private:
    void offer_unsaved();

    // Members are built in this order and destroyed in reverse. document_ comes first because
    // autosave_ and the view are given it, and binding_ comes before view_ for the same reason.
    ShownDocument document_;
    FormBinding binding_;
    Autosave autosave_;
    // A child widget, yet the destructor deletes it itself, before the members above go.
    EditorView* view_;
    // Turns true once on_started has made its offer.
    bool has_started_ = false;
    // The state at the last team change, which tells a new login from other news.
    bool is_logged_in_ = false;
};

}
