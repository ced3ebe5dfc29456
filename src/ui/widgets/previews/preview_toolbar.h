#pragma once

#include <QWidget>

class QLabel;

namespace orvedo::ui {

class FlowLayout;

// The zoom buttons above a preview. What is added to the row stands at its right, or below where it is
// narrow.
class PreviewToolbar final : public QWidget {
    Q_OBJECT

public:
    explicit PreviewToolbar(const QString& fit_text, QWidget* parent = nullptr);

    void show_zoom(double zoom, bool fitted);
    FlowLayout* row() { return row_; }

signals:
    void zoom_in();
    void zoom_out();
    void zoom_reset();
    void zoom_fit();

private:
    FlowLayout* row_;
    QLabel* zoom_;
};

}
