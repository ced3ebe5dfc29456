/*
 * Reads an image file and shows it, or a message in its place, in a scrollable view under a zoom
 * toolbar. A load runs from read_picture through show_picture into the view, which fits the
 * picture; only then is the toolbar told the zoom that came out. Buttons and Ctrl with the wheel
 * both go through the canvas, which keeps the zoom limits and the toolbar in step. The view holds
 * the full picture and, while that is drawn smaller than its pixels, a reduced copy made anew on
 * every change of zoom.
 */
#include "ui/widgets/previews/image_preview_canvas.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/theme_color.h"
#include "ui/widgets/previews/preview_toolbar.h"

#include <QAbstractScrollArea>
#include <QBoxLayout>
#include <QFileInfo>
#include <QImageReader>
#include <QPainter>
#include <QScrollBar>
#include <QTimer>
#include <QWheelEvent>
#include <algorithm>

namespace orvedo::ui {

namespace {

// Both limits hold for zooming by steps only; fitting may end below or above them.
constexpr double SMALLEST_ZOOM = 0.05;
constexpr double LARGEST_ZOOM = 8.0;
constexpr int LARGEST_IMAGE_MB = 512; // a scan of 600 dpi takes 140

}

// Paints the visible part of the picture through a scale, so that zooming costs no memory.
class ImageView final : public QAbstractScrollArea {
public:
    explicit ImageView(QWidget* parent) : QAbstractScrollArea(parent)
    {
        setObjectName(QStringLiteral("image"));
        setAccessibleName(QStringLiteral("Bild"));
        setFrameShape(NoFrame);
        fit_timer_.setSingleShot(true);
        fit_timer_.setInterval(120);
        connect(&fit_timer_, &QTimer::timeout, this, [this] { fit(); });
    }

    // Set by the canvas: 1 enlarges, -1 shrinks. While it is empty, Ctrl with the wheel just
    // scrolls.
    std::function<void(int steps)> on_zoom_wheel;

    void show_image(QImage image)
    {
        image_ = std::move(image);
        message_.clear();
        fit();
    }
    void show_message(const QString& message)
    {
        image_ = {};
        message_ = message;
        zoom_ = 1;
        fitted_ = true;
        update_view();
    }

    bool has_image() const { return !image_.isNull(); }
    bool fitted() const { return fitted_; }
    double zoom() const { return zoom_; }

    // Ends the fitted state, so that later resizes leave the chosen zoom alone.
    void set_zoom(double zoom)
    {
        fitted_ = false;
        zoom_ = zoom;
        update_view();
    }
    // The smaller ratio wins, so that both sides fit: in a viewport of 804 x 604 a picture of 1600
    // x 1000 gets min(0.5, 0.6) = 0.5. The floor of 50 keeps the zoom positive before the layout
    // has given the view a size.
    void fit()
    {
        fitted_ = true;
        if (has_image()) {
            const double width = std::max(50, viewport()->width() - 4);
            const double height = std::max(50, viewport()->height() - 4);
            zoom_ = std::min(width / image_.width(), height / image_.height());
        }
        update_view();
    }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(viewport());
        painter.fillRect(viewport()->rect(), theme_color("bg_preview", "#2A2F35"));
        if (!has_image()) {
            painter.setPen(theme_color("text_muted", "#6B7280"));
            painter.drawText(
                viewport()->rect().adjusted(10, 0, -10, 0), Qt::AlignCenter | Qt::TextWordWrap, message_);
            return;
        }
        // Moved before scaling, since scroll positions count in shown pixels, not in those of the
        // picture.
        painter.translate(-horizontalScrollBar()->value(), -verticalScrollBar()->value());
        if (scaled_.isNull()) {
            // From a zoom of 4 on, pixels are drawn as hard squares instead of being blurred into
            // each other.
            painter.setRenderHint(QPainter::SmoothPixmapTransform, zoom_ < 4);
            painter.scale(zoom_, zoom_);
            painter.drawImage(0, 0, image_);
        } else {
            painter.drawImage(0, 0, scaled_);
        }
    }
    void resizeEvent(QResizeEvent*) override
    {
        // The bars follow at once; the costly rescaling waits until the size has rested for 120
        // ms, as each resize restarts the timer.
        update_scroll_bars();
        if (fitted_)
            fit_timer_.start();
    }
    void wheelEvent(QWheelEvent* event) override
    {
        if (event->modifiers() & Qt::ControlModifier && on_zoom_wheel)
            on_zoom_wheel(event->angleDelta().y() > 0 ? 1 : -1);
        else
            QAbstractScrollArea::wheelEvent(event);
        event->accept();
    }

private:
    QSize shown_size() const { return has_image() ? (QSizeF(image_.size()) * zoom_).toSize() : QSize(0, 0); }

    void update_view()
    {
        // Shrinking needs the average of many pixels, which a painter's scale does not take.
        const qreal ratio = devicePixelRatioF();
        // paintEvent takes an empty copy as the sign to draw from image_, so an old one must not
        // outlive a change of zoom or picture.
        scaled_ = {};
        if (has_image() && zoom_ * ratio < 1) {
            // Sized in device pixels: a picture 4000 wide at zoom 0.25 and a ratio of 2 is shown
            // 1000 wide but kept 2000 wide. A very flat picture could round to a height of 0 and
            // give a null image, hence at least 1 pixel.
            scaled_ = image_.scaled((QSizeF(shown_size()) * ratio).toSize().expandedTo({1, 1}),
                Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
            scaled_.setDevicePixelRatio(ratio);
        }
        update_scroll_bars();
        viewport()->update();
    }

    void update_scroll_bars()
    {
        const QSize hidden = shown_size() - viewport()->size();
        horizontalScrollBar()->setRange(0, std::max(0, hidden.width()));
        verticalScrollBar()->setRange(0, std::max(0, hidden.height()));
        horizontalScrollBar()->setPageStep(viewport()->width());
        verticalScrollBar()->setPageStep(viewport()->height());
        for (QScrollBar* bar : {horizontalScrollBar(), verticalScrollBar()})
            bar->setSingleStep(20);
    }

    QImage image_;
    QImage scaled_;
    QString message_;
    double zoom_ = 1;
    bool fitted_ = true;
    QTimer fit_timer_;
};

ImagePreviewCanvas::ImagePreviewCanvas(const QString& empty_text, QWidget* parent)
    : QWidget(parent), empty_text_(empty_text), toolbar_(new PreviewToolbar(QStringLiteral("Fit"))),
      view_(new ImageView(this))
{
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    column->addWidget(toolbar_);
    column->addWidget(view_, 1);
    connect(toolbar_, &PreviewToolbar::zoom_in, this, [this] { zoom_in(); });
    connect(toolbar_, &PreviewToolbar::zoom_out, this, [this] { zoom_out(); });
    connect(toolbar_, &PreviewToolbar::zoom_reset, this, [this] { zoom_reset(); });
    connect(toolbar_, &PreviewToolbar::zoom_fit, this, [this] { zoom_fit(); });
    view_->on_zoom_wheel = [this](int steps) { steps > 0 ? zoom_in() : zoom_out(); };
    clear();
}

ReadPicture read_picture(const QString& path)
{
    if (!QFileInfo(path).isFile())
        return {{}, QStringLiteral("Bilddatei nicht gefunden.")};
    // Holds for every image reader in the process. A picture above it fails to decode and ends in
    // the message below.
    QImageReader::setAllocationLimit(LARGEST_IMAGE_MB);
    QImageReader reader(path);
    // The suffix may be wrong, the content decides; a photo is then turned as its orientation data
    // says.
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const QImage image = reader.read();
    if (image.isNull())
        return {{}, QStringLiteral("Bilddatei konnte nicht gelesen werden.")};
    // Painters draw this format without converting it first, and the cost falls on the thread that
    // reads.
    return {image.convertToFormat(QImage::Format_ARGB32_Premultiplied), {}};
}

QString ImagePreviewCanvas::load_image(const QString& image_path)
{
    if (image_path.trimmed().isEmpty()) {
        clear();
        return empty_text_;
    }
    const auto read = read_picture(image_path);
    show_picture(read);
    return read.problem;
}

void ImagePreviewCanvas::show_picture(const ReadPicture& read)
{
    if (read.picture.isNull()) {
        set_message(read.problem);
        return;
    }
    view_->show_image(read.picture);
    toolbar_->show_zoom(view_->zoom(), true);
}

void ImagePreviewCanvas::set_message(const QString& message)
{
    // clear passes an empty text and so gets empty_text_.
    view_->show_message(message.isEmpty() ? empty_text_ : message);
    toolbar_->show_zoom(1, true);
}

double ImagePreviewCanvas::zoom() const
{
    return view_->zoom();
}

void ImagePreviewCanvas::zoom_by(double factor)
{
    if (!view_->has_image())
        return;
    const double zoom = view_->zoom() * factor;
    // The lower bound never enlarges: a step down from 0.055 stops at 0.05, but after a fit at
    // 0.02 it stays at 0.02.
    view_->set_zoom(
        factor > 1 ? std::min(zoom, LARGEST_ZOOM) : std::max(zoom, std::min(view_->zoom(), SMALLEST_ZOOM)));
    toolbar_->show_zoom(view_->zoom(), false);
}

void ImagePreviewCanvas::zoom_reset()
{
    if (!view_->has_image())
        return;
    view_->set_zoom(1);
    toolbar_->show_zoom(1, false);
}

void ImagePreviewCanvas::zoom_fit()
{
    if (!view_->has_image())
        return;
    view_->fit();
    toolbar_->show_zoom(view_->zoom(), true);
}

}
