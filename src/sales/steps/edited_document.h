#pragma once

#include "sales/form/counted_dates.h"
#include "sales/form/editor_state.h"
#include "sales/parties/change/party_change.h"

#include <functional>
#include <optional>

namespace orvedo {
class DocTexts;
}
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
    // The user has changed something, and dates that were counted from the document's own follow it. Does
    // nothing without an open document.
    void mark_changed();
    // The program has just counted them anew.
    void count_dates();
    // A preset has brought terms of payment.
    void take_terms() { dates_.take_terms(form_); }
    // What the form says is stored, whatever was typed meanwhile.
    void mark_unchanged() { state_.dirty = false; }
    // What stands in the form is stored nowhere: it has to be saved, whatever it was made from.
    void forget_stored_version();

    void set_saved(const SnapshotSaveReceipt& receipt, const SalesRepository& repository);
    // The invoice that this one corrects, credits or cancels gives it dates, down payments and tax status,
    // once number or kind have changed: what came from another one goes, what was typed stays. The company is
    // that of today. True when the form has changed.
    bool follow_named_invoice(const SalesRepository& repository, const parties::Company& company);

    // Another one was chosen, and the form follows. Until the document is saved, what belongs to the former
    // one comes back with him.
    void change_customer(const PartyForms& before, const PartyForms& now, Files files);
    void change_country(const PartyForms& before, const PartyForms& now);
    void change_company(const PartyForms& before, const PartyForms& now);
    // Another type makes a new draft of it. Changed back it is the document that it was; what was typed in
    // between stays. The parties are those that the window shows. A draft made of an issued document has
    // nothing to save until somebody types.
    void change_type(const std::string& doc_type, const PartyForms& parties, const DocTexts& texts,
        bool use_default_texts);
    // The usual texts, which the user has asked for or which come with another language. They are no more
    // typed than those of a new type are.
    void load_default_texts(const DocTexts& texts);
    // The program itself changes texts of the form: nobody has typed them.
    bool adjust_texts(const std::function<bool(EditorForm&)>& change);

    // A save has failed and left this copy.
    void keep_until_saved(const std::filesystem::path& copy) { state_.recovery_copies.push_back(copy); }

    // Documents were stored, or another database is bound: answers the version that is to be shown now. What
    // is typed stays; a document that is not stored there has still to be saved.
    std::optional<Json> follow(const SalesRepository& repository);

private:
    struct NamedInvoice {
        std::string number;
        std::string variant; // of the document that names it; empty when it is no invoice

        bool operator==(const NamedInvoice&) const = default;
    };
    // The document before its type was changed.
    struct FormerType {
        EditorForm form;
        PartyForms parties;
        bool dirty = false;
        bool is_issued = false;
        EditorForm begun; // as the present type has begun
    };

    void start(EditorForm form, EditorState state);
    NamedInvoice named_invoice() const;
    bool drop_other_payments(const std::string& doc_type); // true when that type has other ones
    void change_type_back(const PartyForms& parties);
    std::optional<Json> follow_into(const SalesRepository& other);

    EditorForm form_;
    EditorState state_;
    PartyForms parties_;
    NamedInvoice named_invoice_; // that the form follows
    CountedDates dates_{form_};
    std::string proposed_day_; // of the service: a new document has its own, and nobody has typed another
    FormerParties former_parties_;
    std::optional<FormerType> former_type_;
    std::filesystem::path database_; // that holds the stored version
};

}
