#pragma once

#include <QWidget>

class QPushButton;

namespace orvedo::ui {

class PdfPages;
class PreviewToolbar;

// Every page of a PDF file one below the other, or a message in their place. The file itself stays free to be
// written anew.
class PdfPreviewCanvas final : public QWidget {
    Q_OBJECT

public:
    explicit PdfPreviewCanvas(
        const QString& empty_text = QStringLiteral("Keine Datei ausgewählt"), QWidget* parent = nullptr);

    // An empty path and a missing file show the empty text.
    void load_pdf(const QString& path);
    // For a path out of the database: one outside the program's folders is only shown, until the user opens
    // it.
    void load_stored_pdf(const QString& path);
    int page_count() const;

    void zoom_in() { set_zoom(zoom() + 0.25); }
    void zoom_out() { set_zoom(zoom() - 0.25); }
    void zoom_reset() { set_zoom(1.0); }
    void zoom_fit();
    double zoom() const;

private:
    void set_zoom(double zoom);
    void open_external();

    QString empty_text_;
    QString path_;
    PreviewToolbar* toolbar_;
    PdfPages* pages_;
};

}
