#pragma once

#include <QImage>
#include <QWidget>

namespace orvedo::ui {

class ImageView;
class PreviewToolbar;

struct ReadPicture {
    QImage picture;
    QString problem; // why there is none
};
// On any thread: a photo takes longer than a blink.
ReadPicture read_picture(const QString& path);

// One picture with zoom and scrolling, or a message in its place.
class ImagePreviewCanvas final : public QWidget {
    Q_OBJECT

public:
    explicit ImagePreviewCanvas(
        const QString& empty_text = QStringLiteral("Kein Bild verfügbar"), QWidget* parent = nullptr);

    // Empty when the picture is shown, else the message that stands in its place.
    QString load_image(const QString& image_path);
    void show_picture(const ReadPicture& read);
    void set_message(const QString& message);
    void clear() { set_message({}); }

    void zoom_in() { zoom_by(1.2); }
    void zoom_out() { zoom_by(1 / 1.2); }
    void zoom_reset();
    void zoom_fit();

    // Called by nothing yet.
    double zoom() const;

private:
    void zoom_by(double factor);

    QString empty_text_;
    PreviewToolbar* toolbar_;
    ImageView* view_;
};

}
