#pragma once

#include "database/multi_user_state.h"
#include "database/repositories.h"
#include "database/write_guard.h"
#include "foundation/ui_dispatcher.h"
#include "ui/contracts/navigation.h"
#include "ui/widgets/look/slots.h"

#include <QString>
#include <QWidget>
#include <filesystem>
#include <optional>
#include <vector>

namespace orvedo::einvoice {
struct ZugferdFindings;
}

namespace orvedo::ui {

class DocumentEditorAccess;
class ModeAccess;
class SharedServices;
class TeamAccess;

enum class Notice { ok, info, warning, error };

// Told once after the main window has bound another database.
class RuntimeRepoConsumer {
public:
    virtual ~RuntimeRepoConsumer() = default;
    virtual void on_runtime_repo_rebind() = 0;
};

// Tabs implement what they need of these; the window finds them by it.
class NavigationTarget {
public:
    virtual ~NavigationTarget() = default;
    virtual void apply_navigation_payload(const NavigationPayload& payload) = 0;
};

// Called when the tab is on display, once for each time that it is entered.
class ActivationConsumer {
public:
    virtual ~ActivationConsumer() = default;
    virtual void on_tab_activated() = 0;
};

// A document was stored, deleted or changed its status.
class DocumentsConsumer {
public:
    virtual ~DocumentsConsumer() = default;
    virtual void on_documents_changed() = 0;
};

// A received document was taken in, checked, changed or deleted, or has got its vendor.
class ReceivedDocumentsConsumer {
public:
    virtual ~ReceivedDocumentsConsumer() = default;
    virtual void on_received_document_changed(const std::string& id) = 0;
};

// How PDFs shall look, as chosen in the settings but not saved yet: it holds for the next export already.
// What is unset is as stored.
struct PdfChoices {
    std::optional<std::string> theme; // "Custom", "Standard" or "Corporate"
    std::optional<std::string> accent; // "#70BFCB"
    std::optional<bool> payment_qr_enabled;
    std::optional<bool> default_pdfa_enabled;
};

// The `app` that every tab receives: shared services and narrow ways to its neighbours.
class AppContext : public database::WriteGuard, public database::MultiUserStateSource {
public:
    using database::WriteGuard::ensure_shared_db_write_allowed;

    virtual database::Repositories& repositories() = 0;
    virtual UiDispatcher& dispatcher() = 0;
    // The read cache of a shared database and the worker for slow jobs on it; none without a main window.
    virtual SharedServices* shared_services() { return nullptr; }
    virtual bool ensure_shared_db_write_allowed(const QString& action_label, QWidget* parent) = 0;
    // The same answer without a word to the user.
    virtual bool may_write() const = 0;
    // Operating mode, login and right to write, and the windows around them; none without a main window.
    virtual ModeAccess* mode_access() { return nullptr; }
    virtual TeamAccess* team() { return nullptr; }

    virtual void notify(const QString& message, Notice level) = 0;
    // True when nothing unsaved is open or the user lets it go.
    virtual bool confirm_discard_if_needed(const QString& action_name) = 0;

    virtual bool show_tab(const QWidget& tab) = 0;
    // A Back button asks `go_back`.
    virtual Navigation& navigation() = 0;
    // Before sending the user elsewhere: the tab on display becomes the way back, and is told the payload
    // then.
    void push_way_back(const NavigationPayload& payload = NavigationPayload::object())
    {
        navigation().push(current_tab().toStdString(), payload);
    }
    // Shows the E-Rechnung tab at "XRechnung", "ZUGFeRD", "validator" or another of its views.
    virtual void open_erechnung_tab(const QString& view) = 0;
    // Shows the validator that fits, with that file or with what the ZUGFeRD check has left.
    virtual void open_validator_for_file(const std::filesystem::path& xml_path, bool auto_validate) = 0;
    virtual void open_zugferd_validator_with_artifacts(const einvoice::ZugferdFindings& findings) = 0;

    // The label of the main tab on display.
    virtual QString current_tab() const = 0;
    // Counts the user's visits to main tabs. A look at the open document is part of the visit before it.
    virtual int visit() const { return 0; }

    // The main tabs that are built, for those below.
    virtual std::vector<QWidget*> tab_widgets() const = 0;
    // The tab that implements the interface. Ask each time: tabs are built one after another.
    template <class Interface>
    Interface* neighbour() const
    {
        const auto found = neighbours<Interface>();
        return found.empty() ? nullptr : found.front();
    }
    template <class Interface>
    std::vector<Interface*> neighbours() const
    {
        std::vector<Interface*> found;
        for (auto* tab : tab_widgets())
            if (auto* each = dynamic_cast<Interface*>(tab))
                found.push_back(each);
        return found;
    }

    // Shows the tab that implements the interface, and tells it what to show there; false when there is none.
    template <class Interface>
    bool show_neighbour(const NavigationPayload& payload = nullptr)
    {
        auto* tab = dynamic_cast<QWidget*>(neighbour<Interface>());
        if (!tab || !show_tab(*tab))
            return false;
        if (auto* target = dynamic_cast<NavigationTarget*>(tab); target && !payload.is_null())
            target->apply_navigation_payload(payload);
        return true;
    }
    // Whether the user is in the tab that implements the interface.
    template <class Interface>
    bool is_neighbour_shown() const
    {
        const auto* tab = dynamic_cast<const QWidget*>(neighbour<Interface>());
        return tab && tab->isVisibleTo(tab->window());
    }

    // For something that the user asked for: without such a tab he is told that it is missing.
    template <class Interface>
    Interface* ask_neighbour()
    {
        auto* found = neighbour<Interface>();
        if (!found)
            notify(Interface::MISSING, Notice::warning);
        return found;
    }

    // The open document changed: the header shows its type, number and saved state.
    virtual void refresh_document_status() = 0;
    // A document was stored or changed its status: lists and dashboard reload.
    virtual void documents_changed() = 0;
    // The tabs that show received documents read it anew.
    void received_document_changed(const std::string& id) const
    {
        for (auto* tab : neighbours<ReceivedDocumentsConsumer>())
            guarded("received_document_changed", [&] { tab->on_received_document_changed(id); })();
    }
    // Starts a document in the editor and shows it; doc_type is "INVOICE", "OFFER" or "OC".
    virtual void new_invoice(const QString& doc_type, bool confirm_discard) = 0;
    // Shows a stored document in the editor, after asking about unsaved changes there.
    virtual bool open_document(const QString& doc_type, const QString& doc_id) = 0;

    // Called by nothing yet.
    // True when the database was found sound at this start; waits for the check that runs then.
    virtual bool ensure_startup_warmup() = 0;

    // "de" or "en": the language of PDFs and of the editor's default texts.
    virtual QString pdf_language() const = 0;
    virtual void set_pdf_language(const QString& language) = 0;
    PdfChoices& pdf_choices() { return pdf_choices_; }
    // The folder in which save dialogs start; it exists.
    virtual QString resolve_default_export_dir(const QString& fallback = {}) = 0;
    // Shows a document or folder with the system's own program.
    virtual void open_file(const QString& path) = 0;

    virtual DocumentEditorAccess* document_editor() = 0;

private:
    PdfChoices pdf_choices_;
};

}
