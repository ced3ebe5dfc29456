#include "ui/shell/main_window.h"

#include "ui/shell/dispatcher.h"

#include <QVBoxLayout>

namespace orvedo::ui {

struct App::Parts {
    QtDispatcher dispatcher;
    database::Repositories repositories;
    RuntimeMode mode;
    TabHost* tabs = nullptr;
    Navigation navigation;

    explicit Parts(Navigation::Show show) : navigation(std::move(show)) { }
};

App::App(const TabFactories& factories)
    : parts_(std::make_unique<Parts>([this](const std::string& tab, const NavigationPayload& payload) {
          const auto label = QString::fromStdString(tab);
          if (!tab.empty() && !select_tab(label))
              return select_tab("Dashboard");
          if (auto* target = neighbour<NavigationTarget>(label))
              target->apply_navigation_payload(payload);
          return true;
      }))
{
    setObjectName("main_window");
    setWindowTitle("Orvedo");
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    parts_->tabs = new TabHost(this);
    layout->addWidget(parts_->tabs, 1);
    parts_->tabs->build(*this, factories);
}

App::~App() = default;

bool App::ensure_shared_db_write_allowed(const std::string& action_label)
{
    return ensure_shared_db_write_allowed(QString::fromStdString(action_label), this);
}

bool App::ensure_shared_db_write_allowed(const QString&, QWidget*)
{
    return current_operating_mode(parts_->mode) == LOCAL_SINGLE;
}

std::shared_ptr<const database::MultiUserState> App::multi_user_state() const
{
    return std::make_shared<const database::MultiUserState>(parts_->mode);
}

database::Repositories& App::repositories()
{
    return parts_->repositories;
}

UiDispatcher& App::dispatcher()
{
    return parts_->dispatcher;
}

void App::notify(const QString&, Notice) { }

bool App::confirm_discard_if_needed(const QString&)
{
    auto* editor = document_editor();
    return !editor || !editor->has_unsaved_changes();
}

bool App::select_tab(const QString& label)
{
    return parts_->tabs->select(label);
}

Navigation& App::navigation()
{
    return parts_->navigation;
}

void App::open_erechnung_tab(const QString&)
{
    select_tab("E-Rechnung");
}

QWidget* App::tab_widget(const QString& label)
{
    return parts_->tabs->widget(label);
}

void App::refresh_document_status() { }

void App::documents_changed()
{
    for (auto* widget : parts_->tabs->widgets())
        if (auto* consumer = dynamic_cast<DocumentsConsumer*>(widget))
            consumer->on_documents_changed();
}

void App::new_invoice(const QString& doc_type, bool confirm_discard)
{
    auto* editor = document_editor();
    if (!editor || (confirm_discard && !confirm_discard_if_needed("Neues Dokument")))
        return;
    editor->new_document(doc_type);
    select_tab("Dokumenteditor");
}

QString App::pdf_language() const
{
    return "de";
}

QString App::resolve_default_export_dir(const QString& fallback)
{
    return fallback;
}

void App::open_file(const QString&) { }

DocumentEditorAccess* App::document_editor()
{
    return neighbour<DocumentEditorAccess>("Dokumenteditor");
}

sales::SnapshotService* App::snapshot_service()
{
    return nullptr;
}

}
