#pragma once

#include "sales/form/editor_state.h"

#include <optional>

namespace orvedo::sales {

class SalesRepository;
struct SnapshotSaveReceipt;

// The document that is being edited: its form, the stored version that it came from, and whether anything of
// it is unsaved. It knows no window: that shows the form and tells when the user has changed it.
class EditedDocument {
public:
    // Fields are bound to it: it stays at its place, whichever document is open.
    EditorForm& form() { return form_; }
    const EditorForm& form() const { return form_; }
    const EditorState& state() const { return state_; }
    // Whom a document that has left the house names, whatever the lists say today.
    const PartyForms& parties() const { return parties_; }

    // The stored document is exactly what the form shows.
    bool is_saved() const { return is_saved_state(form_, state_); }
    bool can_edit() const;
    // A customer may have it in hand: it stays as it is stored.
    bool is_issued() const;

    // A loaded document, with nothing to save yet. Without a repository it was loaded from nowhere.
    void open(EditorForm form, const SalesRepository* repository);
    // A new document.
    void begin(EditorForm form);
    void close(EditorForm empty);
    void name_parties(const PartyForms& parties) { parties_ = parties; }
    // The user has changed something. Does nothing without an open document.
    void mark_changed();
    // What stands in the form is stored nowhere: it has to be saved, whatever it was made from.
    void forget_stored_version();

    void set_saved(const SnapshotSaveReceipt& receipt, const SalesRepository& repository);
    // The date and the down payments of the invoice that this one corrects or cancels are its own too: what
    // came from another one goes, what was typed stays. True when the form has changed.
    bool follow_named_invoice(const SalesRepository& repository);

    // A save has failed and left this copy.
    void keep_until_saved(const std::filesystem::path& copy) { state_.recovery_copies.push_back(copy); }

    // Documents were stored, or another database is bound: answers the version that is to be shown now. What
    // is typed stays; a document that is not stored there has still to be saved.
    std::optional<Json> follow(const SalesRepository& repository);

private:
    struct NamedInvoice {
        std::string date;
        std::vector<PrepaymentRow> down_payments;
        Json cancelled; // null when this one cancels nothing
    };

    std::optional<Json> follow_into(const SalesRepository& other);
    NamedInvoice read_named_invoice(const SalesRepository& repository) const;

    EditorForm form_;
    EditorState state_;
    PartyForms parties_;
    NamedInvoice named_invoice_; // as the form has taken it over
    std::filesystem::path database_; // that holds the stored version
};

}
