#pragma once

#include "foundation/json.h"
#include "sales/related/document_papers.h"

#include <QWidget>

class QPlainTextEdit;
class QTabWidget;

namespace orvedo::ui {

class AppContext;
class PdfPreviewCanvas;

// The selected invoice: its paper, its XML, what was paid on it and what is known of it.
class ArchivePreview final : public QWidget {
public:
    explicit ArchivePreview(AppContext& app, QWidget* parent = nullptr);

    // Null: nothing is selected.
    void show_invoice(const Json& row);
    // In the tab that fits. False when it cannot be shown here.
    bool show_file(const std::filesystem::path& file);

private:
    QPlainTextEdit* add_text(const char* name, const QString& title);
    // Files are read once their tab is in sight.
    void load_visible();
    bool show_xml(const std::filesystem::path& file);

    AppContext& app_;
    Json row_;
    sales::DocumentPapers papers_;
    QTabWidget* tabs_;
    PdfPreviewCanvas* pdf_;
    QPlainTextEdit* xml_;
    QPlainTextEdit* finance_;
    QPlainTextEdit* details_;
};

}
