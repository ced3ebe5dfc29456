#pragma once

#include "ui/contracts/app_context.h"

#include <QWidget>

namespace orvedo::ui::test {

// An editor without a document that does nothing. Tests override what they look at.
class IdleEditor : public QWidget, public DocumentEditorAccess {
public:
    using QWidget::QWidget;

    bool has_active_document() const override { return false; }
    bool has_unsaved_changes() const override { return false; }
    QString current_doc_type() const override { return {}; }
    QString current_doc_id() const override { return {}; }
    QString current_doc_number() const override { return {}; }
    void new_document(const QString&) override { }
    bool open_snapshot(const Json&) override { return false; }
    void save_document() override { }
    void generate_pdf() override { }
    void close_document() override { }
    void add_position() override { }
    void reload_default_texts() override { }
    QString last_save_dir() const override { return {}; }
};

}
