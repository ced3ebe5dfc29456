#pragma once

#include "ui/widgets/lists/list_rows.h"

#include <QAbstractTableModel>
#include <QStyledItemDelegate>
#include <QTableView>
#include <functional>

namespace orvedo::ui {

// The shown rows for the table view.
class ListModel final : public QAbstractTableModel {
    Q_OBJECT

public:
    explicit ListModel(const ListRows& rows, QObject* parent = nullptr)
        : QAbstractTableModel(parent), rows_(rows)
    {
    }

    // The rows or columns changed: `change` is done between the signals that views need.
    void reset(const std::function<void()>& change);

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

    const ColumnDef& column(int section) const { return *rows_.visible_columns()[section]; }

private:
    const ListRows& rows_;
};

// Paints rows in bands, a selected one with a bar at its left, and statuses as chips.
class ListDelegate final : public QStyledItemDelegate {
    Q_OBJECT

public:
    ListDelegate(const ListRows& rows, QTableView* table);
    void paint(
        QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    // Texts that are cut show whole.
    bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
        const QModelIndex& index) override;

    // What a cell with that text needs, its padding included.
    int width_of(const ColumnDef& column, const QString& text) const;

private:
    static QFont cell_font(QFont font, const ColumnDef& column, Tone tone);
    void paint_ground(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const;
    void paint_chip(QPainter* painter, const QRect& cell, const QString& text, Tone tone) const;
    bool is_first(const QModelIndex& index) const;

    const ListRows& rows_;
    QTableView* table_;
};

// A table of whole rows whose columns share the width until the user drags a border.
class ListTable final : public QTableView {
    Q_OBJECT

public:
    ListTable(ListRows& rows, ListModel* model, bool multi_select, QWidget* parent = nullptr);

    void fit_columns();
    // The largest height up to this one that cuts no row.
    int whole_rows_height(int available) const;
    // What stands in the place of rows when there are none.
    void show_instead(const QString& text);
    int hovered_row() const { return hovered_row_; }

protected:
    void paintEvent(QPaintEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    int wanted_width(int section) const;
    void order_columns(const std::vector<int>& order);
    void keep_dragged_width(int section, int width);
    void hover(int row);

    ListRows& rows_;
    ListModel* model_;
    ListDelegate* delegate_;
    std::vector<const ColumnDef*> ordered_;
    bool manual_widths_ = false;
    bool fitting_ = false;
    int hovered_row_ = -1;
    QString instead_;
};

}
