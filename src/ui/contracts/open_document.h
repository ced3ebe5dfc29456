#pragma once

#include "sales/form/editor_form.h"
#include "sales/form/snapshot_builder.h"
#include "ui/contracts/party_access.h"

#include <functional>

namespace orvedo::ui {

// The one document that is open. The editor and the e-invoice form are two views of it and keep nothing of
// their own.
class OpenDocument {
public:
    virtual ~OpenDocument() = default;

    virtual bool has_active_document() const = 0;
    virtual bool has_unsaved_changes() const = 0;
    // All that stands in the form now, and both parties.
    virtual const sales::EditorForm& form() const = 0;
    virtual sales::PartyForms parties() const = 0;
    // What the user changes marks the document unsaved, what the program changes does not.
    virtual void change_form(
        const std::function<void(sales::EditorForm&)>& change, ChangedBy by = ChangedBy::user)
        = 0;
    virtual void set_parties(const sales::PartyForms& parties, ChangedBy by = ChangedBy::user) = 0;

    // The document as it would be stored now.
    virtual sales::SnapshotBuild build_document() const = 0;

    // The stored document is exactly what the form shows.
    virtual bool is_saved() const = 0;
    // False for a final invoice, and while nothing is open.
    virtual bool can_edit() const = 0;

    // Whether it is that stored document, perhaps with changes.
    bool is(const std::string& doc_type, const std::string& doc_id) const
    {
        return has_active_document() && form().current_doc_type == doc_type
            && form().current_doc_id == doc_id;
    }
};

// A tab that shows the open document too. It is told once after each change, its own included, and after
// another document was opened, saved or closed. While it is hidden it has nothing to do: it reads the
// document when it is shown.
class OpenDocumentConsumer {
public:
    virtual ~OpenDocumentConsumer() = default;
    virtual void on_open_document_changed() = 0;
};

}
