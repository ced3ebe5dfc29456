#pragma once

#include <QWidget>

class QHBoxLayout;
class QLabel;

namespace orvedo::ui {

// The zoom buttons above a preview.
class PreviewToolbar final : public QWidget {
    Q_OBJECT

public:
    explicit PreviewToolbar(const QString& fit_text, QWidget* parent = nullptr);

    void show_zoom(double zoom, bool fitted);
    QHBoxLayout* row() { return row_; }

signals:
    void zoom_in();
    void zoom_out();
    void zoom_reset();
    void zoom_fit();

private:
    QHBoxLayout* row_;
    QLabel* zoom_;
};

}
