/*
 * Shows the pages of a PDF below one another, or a message in their place, under a zoom toolbar
 * with a button that opens the file in another program. load_pdf reads the file into memory; the
 * view opens the document on those bytes, fits the first page to the width and lays out one
 * rectangle per page. Painting rasterises the pages that touch the viewport, or takes them from a
 * cache while their size still matches. Any change of document, zoom or viewport size has to end
 * in place, since painting and the scroll ranges rest on its rectangles.
 */
#include "ui/widgets/previews/pdf_preview_canvas.h"

#include "foundation/settings/mode_paths.h"
#include "platform/desktop.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_color.h"
#include "ui/widgets/previews/preview_toolbar.h"

#include <QAbstractScrollArea>
#include <QBoxLayout>
#include <QBuffer>
#include <QCache>
#include <QFile>
#include <QPainter>
#include <QPdfDocument>
#include <QPushButton>
#include <QScrollBar>
#include <QTimer>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

namespace orvedo::ui {

namespace {

constexpr double SMALLEST_ZOOM = 0.25;
// Lower than SMALLEST_ZOOM, so that a wide page still fits a narrow panel. LARGEST_ZOOM bounds
// fitting and zooming alike.
constexpr double SMALLEST_FIT = 0.1;
constexpr double LARGEST_ZOOM = 3.0;
constexpr int PAGE_GAP = 10;
constexpr int CAPTION_HEIGHT = 20;
constexpr int CACHED_MB = 96;

// Also asked when a document opened without an error but has no pages; it then gets the last text.
QString error_text(QPdfDocument::Error error)
{
    switch (error) {
    case QPdfDocument::Error::IncorrectPassword:
    case QPdfDocument::Error::UnsupportedSecurityScheme:
        return QStringLiteral("Die Datei ist verschlüsselt.");
    case QPdfDocument::Error::InvalidFileFormat:
        return QStringLiteral("Die Datei ist kein PDF oder beschädigt.");
    default:
        return QStringLiteral("Die Datei kann nicht gelesen werden.");
    }
}

}

// Rasterises the pages that are on the screen and keeps the last ones.
class PdfPages final : public QAbstractScrollArea {
public:
    explicit PdfPages(QWidget* parent) : QAbstractScrollArea(parent), pictures_(CACHED_MB)
    {
        setObjectName(QStringLiteral("pages"));
        setAccessibleName(QStringLiteral("PDF-Seiten"));
        setFrameShape(NoFrame);
        fit_timer_.setSingleShot(true);
        fit_timer_.setInterval(200);
        connect(&fit_timer_, &QTimer::timeout, this, [this] { fit(); });
    }

    void show_message(const QString& message)
    {
        // The document closes before the buffer it reads from. From then on page_count is 0, which
        // makes paintEvent draw the message.
        pictures_.clear();
        document_.close();
        content_.close();
        message_ = message;
        place();
    }

    void load(const QByteArray& data)
    {
        // The cache knows pages by number alone, so page 0 of the last file would otherwise pass
        // for page 0 of this one.
        pictures_.clear();
        document_.close();
        // QBuffer ignores setData while it is open.
        content_.close();
        content_.setData(data);
        content_.open(QIODevice::ReadOnly);
        // Pages are read from the buffer when they are rendered, so content_ is a member and stays
        // open as long as the document.
        document_.load(&content_);
        if (document_.error() != QPdfDocument::Error::None || document_.pageCount() == 0) {
            show_message(
                QStringLiteral("Fehler beim Laden des PDFs:\n%1").arg(error_text(document_.error())));
            return;
        }
        verticalScrollBar()->setValue(0);
        fit();
    }

    int page_count() const { return document_.pageCount(); }
    double zoom() const { return zoom_; }

    void set_zoom(double zoom)
    {
        fitted_ = false;
        zoom_ = zoom;
        place();
    }
    // Only the first page counts: in a viewport 625 wide, a page of 595 points gets (625 - 30) /
    // 595 = 1.0. The 30 is more than the two gaps of 10 that place adds, so pages of that width
    // need no horizontal scrolling. Without pages, or before the view has a usable width, the old
    // zoom stays.
    void fit()
    {
        fitted_ = true;
        if (page_count() > 0 && viewport()->width() > 10)
            zoom_ = std::clamp(
                (viewport()->width() - 30) / document_.pagePointSize(0).width(), SMALLEST_FIT, LARGEST_ZOOM);
        place();
        // A wider page further down moves the first one away from the left edge.
        horizontalScrollBar()->setValue(horizontalScrollBar()->maximum() / 2);
    }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(viewport());
        painter.fillRect(viewport()->rect(), theme_color("bg_preview", "#2A2F35"));
        painter.setPen(theme_color("text_muted", "#6B7280"));
        if (page_count() < 1) {
            painter.drawText(viewport()->rect().adjusted(20, 20, -20, -20),
                Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap, message_);
            return;
        }
        painter.translate(-horizontalScrollBar()->value(), -verticalScrollBar()->value());
        const QRect visible(horizontalScrollBar()->value(), verticalScrollBar()->value(), viewport()->width(),
            viewport()->height());
        for (int page = 0; page < page_count(); ++page) {
            const QRect place = places_[page];
            // The caption counts as part of the page, else it would vanish as soon as the page
            // above it has scrolled out.
            if (!place.adjusted(0, 0, 0, CAPTION_HEIGHT).intersects(visible))
                continue;
            painter.drawImage(place, picture(page, place.size()));
            // QRect::bottom is the last row inside the rectangle, hence the 1.
            painter.drawText(QRect(place.left(), place.bottom() + 1, place.width(), CAPTION_HEIGHT),
                Qt::AlignCenter, QStringLiteral("Seite %1 / %2").arg(page + 1).arg(page_count()));
        }
    }
    void resizeEvent(QResizeEvent*) override
    {
        // Pages are centred anew at once; fitting, which makes them render again, waits until the
        // size has rested for 200 ms.
        place();
        if (fitted_)
            fit_timer_.start();
    }
    // A view that was hidden may have been fitted to a width it no longer has.
    void showEvent(QShowEvent*) override
    {
        if (fitted_)
            fit();
    }
    void wheelEvent(QWheelEvent* event) override
    {
        QAbstractScrollArea::wheelEvent(event);
        event->accept();
    }

private:
    QImage picture(int page, const QSize& size)
    {
        // In device pixels. After a zoom the cached size no longer matches, so the page is
        // rendered again and replaces its old entry.
        const QSize pixels = size * devicePixelRatioF();
        if (const QImage* known = pictures_.object(page); known && known->size() == pixels)
            return *known;
        QImage picture(pixels, QImage::Format_ARGB32_Premultiplied);
        // Many pages bring no background of their own, and the dark viewport would show through.
        picture.fill(Qt::white);
        QPainter(&picture).drawImage(0, 0, document_.render(page, picture.size()));
        // The cost is in whole MB, at least 1. A page of 595 x 842 points at zoom 1 and a ratio of
        // 2 has 1190 x 1684 pixels of 4 bytes, about 7.6 MB, and counts 7, so 13 of them fit into
        // 96. The cache owns its object and may delete it at once, so the caller gets the local
        // image; both share their pixels.
        pictures_.insert(page, new QImage(picture), std::max<qsizetype>(1, picture.sizeInBytes() >> 20));
        return picture;
    }

    void place()
    {
        places_.clear();
        int widest = 0;
        int y = PAGE_GAP;
        for (int page = 0; page < page_count(); ++page) {
            const QSize size = (document_.pagePointSize(page) * zoom_).toSize().expandedTo({10, 10});
            places_.emplace_back(QPoint(0, y), size);
            widest = std::max(widest, size.width());
            // With a first page 842 high the second starts at 10 + 842 + 20 + 10 = 882. After the
            // last page y is the height of the whole content.
            y += size.height() + CAPTION_HEIGHT + PAGE_GAP;
        }
        // At least the viewport, so that narrow pages are centred and the horizontal range is
        // never negative. Pages can only be moved once the widest is known.
        const int width = std::max(widest + 2 * PAGE_GAP, viewport()->width());
        for (QRect& place : places_)
            place.moveLeft((width - place.width()) / 2);
        horizontalScrollBar()->setRange(0, page_count() ? width - viewport()->width() : 0);
        verticalScrollBar()->setRange(0, page_count() ? std::max(0, y - viewport()->height()) : 0);
        horizontalScrollBar()->setPageStep(viewport()->width());
        verticalScrollBar()->setPageStep(viewport()->height());
        verticalScrollBar()->setSingleStep(20);
        viewport()->update();
    }

    QPdfDocument document_;
    QBuffer content_;
    QCache<int, QImage> pictures_;
    // In content coordinates, before scrolling; the index is the page number, and paintEvent
    // expects an entry for each page.
    std::vector<QRect> places_;
    QString message_;
    double zoom_ = 1;
    bool fitted_ = true;
    QTimer fit_timer_;
};

PdfPreviewCanvas::PdfPreviewCanvas(const QString& empty_text, QWidget* parent)
    : QWidget(parent), empty_text_(empty_text), toolbar_(new PreviewToolbar(QStringLiteral("Fit-to-Width"))),
      pages_(new PdfPages(this))
{
    auto* external = make_button("open_external", QStringLiteral("Extern öffnen"));
    toolbar_->row()->addWidget(external);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    column->addWidget(toolbar_);
    column->addWidget(pages_, 1);
    connect(toolbar_, &PreviewToolbar::zoom_in, this, [this] { zoom_in(); });
    connect(toolbar_, &PreviewToolbar::zoom_out, this, [this] { zoom_out(); });
    connect(toolbar_, &PreviewToolbar::zoom_reset, this, [this] { zoom_reset(); });
    connect(toolbar_, &PreviewToolbar::zoom_fit, this, [this] { zoom_fit(); });
    connect(external, &QPushButton::clicked, this, [this] { open_external(); });
    load_pdf({});
}

// The file is closed again on return, as the view works on its bytes. The path is kept even when
// reading fails, for the external button.
void PdfPreviewCanvas::load_pdf(const QString& path)
{
    path_ = path;
    QFile file(path);
    if (path.isEmpty() || !file.exists())
        pages_->show_message(empty_text_);
    else if (!file.open(QIODevice::ReadOnly))
        pages_->show_message(QStringLiteral("Fehler beim Laden des PDFs:\n%1").arg(file.errorString()));
    else
        pages_->load(file.readAll());
    toolbar_->show_zoom(zoom(), true);
}

// A file outside the own folders is not read at all; only its path is kept, so that the button can
// still open it. An empty path goes to load_pdf for the usual empty text.
void PdfPreviewCanvas::load_stored_pdf(const QString& path)
{
    if (path.isEmpty() || is_own_path(path_from_qt(path)))
        return load_pdf(path);
    path_ = path;
    pages_->show_message(
        QStringLiteral("Diese Datei liegt außerhalb der Ordner von Orvedo und wird nicht von selbst "
                       "geöffnet:\n\n%1\n\n„Extern öffnen“ zeigt sie.")
            .arg(path));
    toolbar_->show_zoom(zoom(), true);
}

int PdfPreviewCanvas::page_count() const
{
    return pages_->page_count();
}

double PdfPreviewCanvas::zoom() const
{
    return pages_->zoom();
}

void PdfPreviewCanvas::set_zoom(double zoom)
{
    if (page_count() < 1)
        return;
    pages_->set_zoom(std::clamp(zoom, SMALLEST_ZOOM, LARGEST_ZOOM));
    // Rounded down for the toolbar only: 0.8367 is passed on as 0.83, while the view keeps the
    // exact value.
    toolbar_->show_zoom(std::floor(pages_->zoom() * 100) / 100, false);
}

void PdfPreviewCanvas::zoom_fit()
{
    pages_->fit();
    toolbar_->show_zoom(zoom(), true);
}

// Does nothing for an empty path or a file that is gone; the error appears only when an existing
// file could not be opened.
void PdfPreviewCanvas::open_external()
{
    if (QFile::exists(path_) && !platform::open_document(path_from_qt(path_)))
        notify_error(QStringLiteral("Fehler"),
            QStringLiteral("Fehler beim Öffnen: Für diese Datei wurde kein Programm gefunden."), this);
}

}
