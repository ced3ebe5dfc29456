#pragma once

#include "sales/document/position_row.h"

#include <QWidget>
#include <array>

class QComboBox;
class QLabel;
class QLineEdit;
class QPlainTextEdit;
class QPushButton;

namespace orvedo::ui {

class PositionDetails;

inline constexpr int POSITION_COLUMNS = 8;

// Where the cells of a line stand; the header shares it.
std::array<QRect, POSITION_COLUMNS> position_cells(int width, int height);

// How a description box and its number are marked: nothing, "error", "warning", "info" or "neutral".
struct LineMark {
    QString severity;
};

// One position on the screen. It edits the row it was given, which must outlive it.
class PositionLine final : public QWidget {
    Q_OBJECT

public:
    PositionLine(sales::PositionRow& row, bool compact, QWidget* parent);

    // What a row needs for its text, also before its line is built.
    static int text_height(const sales::PositionRow& row, bool compact, int width, const QFont& font);
    int needed_height(int width) const;

    void set_number(int number);
    void set_mark(const LineMark& mark);
    void show_total();
    // The row was changed by others.
    void show_row();

    bool details_open() const;
    void toggle_details();

    // In the order of the Tab key.
    std::vector<QWidget*> fields() const;
    QWidget* description() const;

    // Called by nothing yet.
    void set_compact(bool compact);

signals:
    void edited(); // the content changed, the total did not
    void recalculated();
    void height_changed();
    void move_requested(int by);
    void add_requested();
    void delete_requested();
    void menu_requested(const QPoint& screen_position);
    void adjustments_requested();

protected:
    void resizeEvent(QResizeEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void build_fields();
    void build_actions();
    // A number of the row, and what stands in its field when that is none.
    struct NumberField {
        QLineEdit* field;
        double& value;
        std::string& unreadable;
        QString (*written)(double);
    };
    QLineEdit* make_number_field(const char* name, const char* description, double& value,
        std::string& unreadable, QString (*written)(double));
    void show_number(const NumberField& number);
    void take_number(const NumberField& number);
    void show_tax_rate();
    void take_unit();
    void take_tax_rate();
    void place_children();
    int own_text_height(int width) const;

    sales::PositionRow& row_;
    bool compact_;
    QLabel* number_;
    QPushButton* toggle_;
    QPlainTextEdit* description_;
    int shown_height_ = 0; // of the description, when it was last placed
    QLineEdit* quantity_;
    QComboBox* unit_;
    QLineEdit* price_;
    QComboBox* tax_;
    QLabel* total_;
    std::vector<NumberField> numbers_;
    std::array<QPushButton*, 4> actions_;
    PositionDetails* details_ = nullptr;
};

}
