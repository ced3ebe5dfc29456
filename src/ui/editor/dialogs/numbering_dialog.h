#pragma once

#include "sales/rules/numbering.h"
#include "ui/editor/dialogs/numbering_preview.h"

#include <QDialog>
#include <map>

class QBoxLayout;
class QComboBox;
class QLineEdit;
class QPlainTextEdit;
class QStackedWidget;
class QTabBar;

namespace orvedo::ui {

class OpenDocument;

// How document numbers are made up: a template for each type of document, with examples as one types.
class NumberingConfigDialog final : public QDialog {
public:
    // The samples fill the preview; it has values of its own where they are empty.
    explicit NumberingConfigDialog(const sales::NumberingContext& samples, QWidget* parent = nullptr);

protected:
    void reject() override;
    void closeEvent(QCloseEvent* event) override;

private:
    void add_page(const char* symbol, const char* title_key, QWidget* page);
    QWidget* templates_page();
    QWidget* builder_page();
    QWidget* preview_page(const sales::NumberingContext& samples);
    QWidget* statistics_page();
    QBoxLayout* button_bar();

    void load_stored();
    void show_builder();
    void show_builder_preview();
    void show_numbers();
    void show_statistics();

    NumberTemplates templates() const;
    void load_set(const sales::TemplateSet& set);
    void validate(const std::string& doc_type);
    void take_over_builder();
    void export_config();
    void import_config();
    void reset_templates();
    void reset_counters();
    void save();
    // Reads the files anew and tells when they do not hold what was to be stored.
    bool check_stored(const std::string& action);

    sales::Numbering numbering_;
    QTabBar* tabs_;
    QStackedWidget* pages_;
    std::map<std::string, QLineEdit*> template_fields_;
    NumberTemplates stored_templates_; // as the fields show them
    QComboBox* builder_type_;
    QLineEdit* builder_text_;
    QPlainTextEdit* builder_preview_;
    bool builder_edited_ = false; // since its template was loaded
    std::map<std::string, QLineEdit*> sample_fields_;
    QPlainTextEdit* numbers_;
    QPlainTextEdit* statistics_;
};

// Shows the dialog with the open document's data as samples.
void open_numbering_config(const OpenDocument& document, QWidget* parent);

}
