#pragma once

#include "database/repositories.h"
#include "database/write_guard.h"
#include "foundation/ui_dispatcher.h"

#include <QString>

class QWidget;

namespace orvedo::sales {
class DocumentSource;
class SnapshotService;
}

namespace orvedo::ui {

enum class Notice { ok, info, warning, error };

// What a tab may ask of the document editor, whoever implements it.
class DocumentEditorAccess {
public:
    virtual ~DocumentEditorAccess() = default;

    virtual bool has_active_document() const = 0;
    virtual bool has_unsaved_changes() const = 0;
    virtual QString current_doc_type() const = 0;
    virtual QString current_doc_id() const = 0;
    // Discards what is open: ask `confirm_discard_if_needed` first.
    virtual void new_document(const QString& doc_type) = 0;
    virtual bool open_snapshot(const Json& snapshot) = 0;
    virtual void save_document() = 0;
    virtual void generate_pdf() = 0;
    virtual void close_document() = 0;
};

// Told once after the main window has bound another database.
class RuntimeRepoConsumer {
public:
    virtual ~RuntimeRepoConsumer() = default;
    virtual void on_runtime_repo_rebind() = 0;
};

// The `app` that every tab receives: shared services and narrow ways to its neighbours.
class AppContext : public database::WriteGuard {
public:
    using database::WriteGuard::ensure_shared_db_write_allowed;

    virtual database::Repositories& repositories() = 0;
    virtual UiDispatcher& dispatcher() = 0;
    virtual bool ensure_shared_db_write_allowed(const QString& action_label, QWidget* parent) = 0;

    virtual void notify(const QString& message, Notice level) = 0;
    // True when nothing unsaved is open or the user lets it go.
    virtual bool confirm_discard_if_needed(const QString& action_name) = 0;
    virtual bool select_tab(const QString& label) = 0;
    // The open document changed: the header shows its type, number and saved state.
    virtual void refresh_document_status() = 0;
    // A document was stored or changed its status: lists and dashboard reload.
    virtual void documents_changed() = 0;

    virtual DocumentEditorAccess* document_editor() = 0;
    virtual sales::SnapshotService* snapshot_service() = 0;
};

}
