#pragma once

#include "foundation/json.h"
#include "sales/document/document_records.h"
#include "ui/contracts/latest_read.h"

#include <QWidget>
#include <functional>
#include <vector>

class QLabel;
class QListWidget;
class QPushButton;
class QStackedWidget;

namespace orvedo::ui {

class AppContext;
class CutLabel;
class ImagePreviewCanvas;
class PdfPreviewCanvas;

// "1.5 KB"
QString file_size_text(int64_t bytes);

// The files that the user keeps with the selected document: looked at, added, opened and removed.
class AttachmentsView final : public QWidget {
public:
    // `on_changed` is called after a file was added or removed.
    AttachmentsView(AppContext& app, std::function<void()> on_changed, QWidget* parent = nullptr);

    // The document's row in the list, or null. The selected file stays selected while it is there.
    void show_attachments(const Json& document, std::vector<sales::DocumentAttachment> attachments,
        const std::string& error = {});
    // Nothing can be added to the document on display, nor taken from it, until the next one is shown.
    void forget_document();

protected:
    // Files are read once they are in sight.
    void showEvent(QShowEvent*) override { show_selected(); }

private:
    QWidget* build_toolbar();
    QWidget* build_preview();
    const sales::DocumentAttachment* selected() const;
    void show_selected();
    void show_file(const sales::DocumentAttachment& attachment);
    void show_picture(const QString& path);
    void upload();
    void open();
    void remove();

    AppContext& app_;
    std::function<void()> on_changed_;
    Json document_;
    std::vector<sales::DocumentAttachment> attachments_;
    std::string error_; // why there are none to show
    std::string wanted_; // the file to select once it is listed
    QPushButton* add_;
    QPushButton* open_;
    QPushButton* remove_;
    CutLabel* summary_;
    QListWidget* list_;
    QLabel* details_;
    QLabel* note_;
    QStackedWidget* preview_;
    PdfPreviewCanvas* pdf_;
    ImagePreviewCanvas* image_;
    LatestRead picture_reader_;
};

}
