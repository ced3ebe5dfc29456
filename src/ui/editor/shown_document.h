#pragma once

#include "pdf/letter/default_texts.h"
#include "sales/form/form_export.h"
#include "sales/steps/edited_document.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/open_document.h"

#include <QTimer>

namespace orvedo::ui {

// The page on which the open document stands.
class DocumentPage {
public:
    virtual ~DocumentPage() = default;

    // After a change of the record: every field shows it. Behind another tab that waits until somebody looks.
    virtual void show_record() = 0;
    // What follows from the fields: title, totals, hints, which controls are usable.
    virtual void refresh() = 0;
    // The lists of presets, customers and companies are read anew.
    virtual void refresh_lists() = 0;
    // Brings positions just typed into the record.
    virtual void take_positions() = 0;
    // For a small business: what is shown is what will be stored.
    virtual void take_tax_away() = 0;
    virtual void focus_first_field() = 0;
};

// The open document as the editor shows it. The cards of the form and all commands work on it: what they
// change appears on the page, and the other views of the document are told.
class ShownDocument final : public OpenDocument {
public:
    // Questions and messages belong to the window.
    ShownDocument(AppContext& app, QWidget& window);
    void show_on(DocumentPage& page);

    AppContext& app() const { return app_; }
    QWidget* window() const { return &window_; }
    const sales::EditorState& state() const { return document_.state(); }
    // Fields are bound to it and take in by themselves what is typed. Everybody else asks `form`, which holds
    // the positions too, and calls `change_form`.
    sales::EditorForm& record() { return document_.form(); }
    const sales::EditorForm& record() const { return document_.form(); }

    bool has_active_document() const override { return state().active; }
    bool has_unsaved_changes() const override;
    bool is_saved() const override;
    bool can_edit() const override { return document_.can_edit(); }
    const sales::EditorForm& form() const override;
    sales::PartyForms parties() const override;
    void change_form(
        const std::function<void(sales::EditorForm&)>& change, ChangedBy by = ChangedBy::user) override;
    void replace_form(sales::EditorForm form); // by one that brings its own texts
    void set_parties(const sales::PartyForms& parties, ChangedBy by = ChangedBy::user) override;
    sales::SnapshotBuild build_document() const override;
    // What was typed, without the settings that the database holds.
    sales::SnapshotBuild build_without_database() const;
    // What has to be mended before the document is saved or leaves the house. An issued one stays as it is:
    // older versions took any text for the period of a position.
    std::vector<sales::FormProblem> fields_to_mend() const;

    // Does nothing without an open document.
    void mark_dirty();
    // Another type begins with its own texts, and a new document with its own number. Changed back it is the
    // document that it was.
    void change_doc_type(const std::string& doc_type);
    void load_default_texts(); // in place of those that stand there
    // The user has chosen another one: the document takes what comes from him, and nothing of the former one
    // but what was asked about.
    struct Kept {
        bool files = true;
        bool payments = false;
        bool order = true; // that it was made from
    };
    void change_customer(const sales::PartyForms& before, const Kept& kept);
    void change_company(sales::PartyForms before);
    // Buyer or seller were changed, here or on another tab: the reference that came from the buyer follows,
    // and positions have no rate yet when the seller stops being a small business.
    void parties_changed(ChangedBy by);
    // Dates were just counted from that of the document: they follow it, unlike those that somebody types.
    void count_dates() { document_.count_dates(); }
    // The user names another invoice as the one that this one corrects or cancels, or another way to do it.
    void named_invoice_changed();
    void refresh_lists() { page_->refresh_lists(); }

    void begin(const std::string& doc_type);
    void close();
    // Shows a stored document as it is, with its parties and nothing to save. The user is told when it cannot
    // be read.
    bool open_snapshot(const Json& snapshot);
    // What is not stored anywhere must be saved, whatever the snapshot was made from.
    bool open_copy(const Json& snapshot);
    void set_saved(const sales::SnapshotSaveReceipt& receipt, const sales::SalesRepository& repository);
    // A save has failed and left this copy.
    void keep_until_saved(const std::filesystem::path& copy) { document_.keep_until_saved(copy); }
    // Another tab may have stored the document, with a new status for instance.
    void follow_stored_version();

    // Told once after each change, and after another document was opened, saved or closed.
    std::function<void()> on_changed;

private:
    sales::SnapshotBuild build_with(const std::function<Json()>& settings) const;
    void forget_typing();
    sales::EditorForm empty_form(const std::string& doc_type, bool with_defaults);
    sales::PartyForms chosen_parties() const;
    sales::PartyForms with_tax_status(sales::PartyForms parties) const;
    void show_in_master_data(sales::PartyForms parties);
    bool has_more_than_party() const; // unsaved
    void forget_choice(bool was_changed);
    bool is_as_stored();
    void show(sales::EditorForm form, const sales::PartyForms& parties);
    void take_present_day();
    void show_anew();
    void show_change();
    bool fit_default_texts(); // true when one has changed

    AppContext& app_;
    QWidget& window_;
    DocumentPage* page_ = nullptr;
    sales::EditedDocument document_;
    Json stored_; // the version that was compared last
    sales::PartyForms last_parties_; // before the next change: what came from them follows
    bool is_only_party_typed_ = false; // nothing else makes the document unsaved
    pdf::DefaultTexts default_texts_;
    pdf::TextPlace text_place_; // for which the default texts of the form were made
    std::string other_payment_text_; // an invoice asks for money, a credit note gives it: each says its own
    QTimer refresh_; // once for all that a key press changes
    QTimer notice_; // the same for the other views of the document
};

}
