#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/latest_read.h"
#include "ui/review/received_document.h"
#include "ui/widgets/look/controls.h"

class QPlainTextEdit;
class QStackedWidget;
class QTabBar;

namespace orvedo::ui {

class PdfPreviewCanvas;

// In the order of their tabs.
enum class PreviewKind { text, page };

// A received invoice for people to read: a PDF as it came; of an XML invoice the page that the official style
// sheets draw, and what it says as text. Both are drawn when they are first wanted.
class ReceivedPreview final : public Card {
public:
    // `on_status` is told in German how the drawing goes.
    ReceivedPreview(AppContext& app, ReceivedKind kind, std::function<void(const QString&)> on_status);
    ~ReceivedPreview() override;

    void show_document(const ReceivedDocument& document);
    void choose(PreviewKind kind);
    const std::filesystem::path& page() const { return document_.page; }
    bool has_text() const { return !text_page_.empty(); }
    const QString& problem() const { return page_notice_; } // why there is no page
    // Does something once there is one, or none can be had, unless another document is shown by then.
    void draw_page(std::function<void()> then = [] {});

private:
    using Stop = std::shared_ptr<std::atomic<bool>>;

    bool wants_text() const;
    void draw_text();
    void open_original();
    void show_view();

    AppContext& app_;
    std::function<void(const QString&)> on_status_;
    ReceivedDocument document_;
    std::filesystem::path text_page_; // the original of the text
    QString page_text_; // what it says, or why it is missing
    QString page_notice_; // in place of a page that is not there yet, or never will be

    QLabel* shown_; // which of the two
    QTabBar* views_;
    QPushButton* open_;
    QStackedWidget* stack_;
    PdfPreviewCanvas* canvas_;
    QPlainTextEdit* text_;

    Stop stop_ = std::make_shared<std::atomic<bool>>(false); // set when another document is shown
    LatestRead pages_;
    LatestRead texts_;
};

}
