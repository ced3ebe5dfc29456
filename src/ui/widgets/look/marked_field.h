#pragma once

#include <QString>
#include <QWidget>

namespace orvedo::ui {

// What a check thinks of a field's value.
enum class Mark { empty, ok, unusual, wrong };

// The small sign right of a field. A wrong field gets a red frame as well; the reason is the tooltip of both.
class FieldMark final : public QWidget {
public:
    explicit FieldMark(QWidget* field);

    void set(Mark mark, const QString& reason = {});
    Mark mark() const { return mark_; }
    QWidget* field() const { return field_; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QWidget* field_;
    Mark mark_ = Mark::empty;
};

}
