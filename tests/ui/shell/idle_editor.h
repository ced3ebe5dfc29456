/*
 * Gives tests a complete editor that ignores every request, so that a subclass overrides just what
 * its test observes. It is widget, editor access and open document in one object. Some answers are
 * derived from others, which keeps a partly overridden editor consistent.
 */
#pragma once

#include "ui/contracts/document_editor_access.h"

#include <QWidget>

namespace orvedo::ui::test {

// An editor without a document that does nothing. Tests override what they look at.
class IdleEditor : public QWidget, public DocumentEditorAccess, public OpenDocument {
public:
    using QWidget::QWidget;

    bool has_active_document() const override { return false; }
    bool has_unsaved_changes() const override { return false; }
    // Follows the virtual call: overriding has_unsaved_changes() is enough to change this as well,
    // just as can_edit() follows has_active_document().
    bool is_saved() const override { return !has_unsaved_changes(); }
    bool can_edit() const override { return has_active_document(); }
    const sales::EditorForm& form() const override { return shown; }
    sales::PartyForms parties() const override { return {}; }
    void change_form(const std::function<void(sales::EditorForm&)>&, ChangedBy) override { }
    void set_parties(const sales::PartyForms&, ChangedBy) override { }
    sales::SnapshotBuild build_document() const override { return {}; }

    OpenDocument& document() override { return *this; }
    void new_document(const QString&) override { }
    bool open_snapshot(const Json&) override { return false; }
    // Drafts and copies end in open_snapshot(), so one override catches all three ways of opening.
    bool open_draft(const Json& snapshot) override { return open_snapshot(snapshot); }
    bool open_copy(const Json& snapshot) override { return open_snapshot(snapshot); }
    bool choose_customer(const QString&) override { return false; }
    bool save() override { return false; }
    void generate_pdf() override { }
    void close_document() override { }
    void drop_document() override { }
    void add_position() override { }
    void reload_default_texts() override { }
    std::string keep_for_next_start() override { return {}; }

    // form() returns a reference to this, so a test may change it in place.
    sales::EditorForm shown;
};

}
