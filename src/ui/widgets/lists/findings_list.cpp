/*
 * Shows the findings of an invoice check as a table of severity, rule, place and message, with
 * rows as high as their wrapped text. `show_findings` turns each finding into four cells that
 * carry their own font, colour and alignment; the delegate reads these back to paint and to
 * measure. Long element paths pass through `place_of`, which shortens them, and `breakable`, which
 * lets them wrap in a narrow column. When there are no rows, `paintEvent` writes the text kept in
 * `otherwise_` instead.
 */
#include "ui/widgets/lists/findings_list.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_style.h"

#include <QHeaderView>
#include <QPainter>
#include <QStyledItemDelegate>
#include <algorithm>
#include <cctype>
#include <vector>

namespace orvedo::ui {

namespace {

constexpr int SHOWN_STEPS = 2; // of a path
constexpr size_t MOST_ROWS = 200; // each is measured; a hostile invoice has many thousands
constexpr const char* BREAK = "\u200B"; // a line may end here

struct SeverityLook {
    const char* sign;
    Tone tone;
    const char* name;
};

// The number of the severity is the index, so the entries must stand in the order of the enum's
// values.
const SeverityLook& look_of(einvoice::Severity severity)
{
    static const SeverityLook looks[]
        = {{"✕", Tone::danger, "Fehler"}, {"!", Tone::warning, "Warnung"}, {"i", Tone::quiet, "Hinweis"}};
    return looks[static_cast<size_t>(severity)];
}

// Texts start at the top of their cell, with room around them.
class FindingDelegate final : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    // Draws the whole cell without the base class, so no selection or focus shows. Font, colour
    // and alignment come from the cell's roles, not from `option`.
    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override
    {
        const auto& theme = applied_theme();
        const bool odd = index.row() % 2 != 0;
        painter->fillRect(option.rect, QColor(to_qt(theme.color(odd ? "toolbar_bg" : "content_bg"))));
        painter->setPen(index.data(Qt::ForegroundRole).value<QColor>());
        painter->setFont(index.data(Qt::FontRole).value<QFont>());
        painter->drawText(option.rect.adjusted(GAP, GAP, -GAP, -GAP),
            Qt::TextWordWrap | index.data(Qt::TextAlignmentRole).toInt(), index.data().toString());
    }

    // Must use the same font, wrapping and margins as `paint`, or text is cut off. The wrapping
    // width is that of the column now, so a changed column needs a new measurement. The delegate's
    // parent has to be the table, as the cast is not checked.
    QSize sizeHint(const QStyleOptionViewItem& /*option*/, const QModelIndex& index) const override
    {
        const auto* table = static_cast<const QTableWidget*>(parent());
        const QFontMetrics metrics(index.data(Qt::FontRole).value<QFont>());
        const int width = table->columnWidth(index.column()) - 2 * GAP;
        const auto text
            = metrics.boundingRect(QRect(0, 0, width, 0), Qt::TextWordWrap, index.data().toString());
        return {text.width() + 2 * GAP, text.height() + 2 * GAP};
    }
};

// Element names are longer than the column: they may break before each word in them.
QString breakable(const std::string& place)
{
    std::string text;
    for (size_t i = 0; i < place.size(); ++i) {
        // A break goes before a capital that follows a small letter: "TradeParty" may split before
        // "Party", while "ID" stays whole.
        const bool word = i > 0 && std::isupper(static_cast<unsigned char>(place[i]))
            && std::islower(static_cast<unsigned char>(place[i - 1]));
        text += word ? std::string(BREAK) + place[i] : std::string(1, place[i]);
        if (place[i] == '/')
            text += BREAK;
    }
    return to_qt(text);
}

// "/*:Invoice[namespace-uri()='urn:a/b'][1]" is one step.
std::vector<std::string> steps_of(const std::string& path)
{
    std::vector<std::string> steps;
    int depth = 0;
    for (const char letter : path) {
        // A slash inside brackets, as in a namespace address, does not start a step; only one at
        // depth 0 does. Whatever stands before the first such slash is dropped.
        depth += letter == '[' ? 1 : letter == ']' ? -1 : 0;
        if (letter == '/' && depth == 0)
            steps.emplace_back();
        else if (!steps.empty())
            steps.back() += letter;
    }
    return steps;
}

// Reduces a step to its local name, and keeps a position only where it tells something:
// "a:Line[3]" becomes "Line[3]", "a:Line[1]" becomes "Line", and
// "*:Invoice[namespace-uri()='urn:a/b'][1]" becomes "Invoice". The prefix is sought before the
// first bracket, since a colon may also stand within a condition.
std::string element_name(const std::string& step)
{
    const auto end = std::min(step.find('['), step.size());
    const auto prefix = step.substr(0, end).rfind(':');
    auto name
        = step.substr(prefix == step.npos ? 0 : prefix + 1, end - (prefix == step.npos ? 0 : prefix + 1));
    // The last bracket counts as a position only when a digit follows it; other conditions are
    // left out.
    const auto index = step.rfind('[');
    if (index != step.npos && index + 1 < step.size()
        && std::isdigit(static_cast<unsigned char>(step[index + 1])) && step.substr(index) != "[1]")
        name += step.substr(index);
    return name;
}

// The cell is enabled but can be neither selected nor edited. The table takes ownership with
// `setItem`.
QTableWidgetItem* make_cell(const QString& text, const std::string& color, int weight = QFont::Normal)
{
    auto* cell = new QTableWidgetItem(text);
    QFont font;
    font.setWeight(static_cast<QFont::Weight>(weight));
    cell->setFont(font);
    cell->setForeground(QColor(to_qt(color)));
    cell->setTextAlignment(Qt::AlignLeft | Qt::AlignTop);
    cell->setFlags(Qt::ItemIsEnabled);
    return cell;
}

}

// Keeps the last two steps of a path: "/a:X/a:Y[2]/a:Z[1]" gives "…/Y[2]/Z". With two steps or
// fewer there is no ellipsis, and text that does not begin with a slash comes back unchanged.
std::string short_place(const std::string& place)
{
    if (!place.starts_with('/'))
        return place;
    const auto steps = steps_of(place);
    const size_t first = steps.size() > SHOWN_STEPS ? steps.size() - SHOWN_STEPS : 0;
    std::string text = first > 0 ? "…" : "";
    for (size_t i = first; i < steps.size(); ++i)
        text += "/" + element_name(steps[i]);
    return text;
}

std::string place_of(const einvoice::Finding& finding)
{
    auto place = short_place(finding.place);
    for (const auto& [name, number] : {std::pair("Zeile ", finding.line), {"Spalte ", finding.column}})
        if (number > 0)
            place += (place.empty() ? "" : ", ") + (name + std::to_string(number));
    return place;
}

FindingsList::FindingsList(QWidget* parent) : QTableWidget(0, 4, parent)
{
    setObjectName("findings");
    setHorizontalHeaderLabels({"!?", "Regel-ID", "Ort / Zeile", "Meldung / Tipp"});
    horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    // The last column takes the width that the three fixed ones leave, so its text wraps anew
    // whenever the table changes its width.
    horizontalHeader()->setStretchLastSection(true);
    horizontalHeader()->setSectionsClickable(false);
    horizontalHeader()->setMinimumSectionSize(28);
    verticalHeader()->hide();
    setItemDelegate(new FindingDelegate(this));
    setShowGrid(false);
    setVerticalScrollMode(ScrollPerPixel);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    const int widths[] = {40, 108, 270};
    for (int column = 0; column < 3; ++column)
        setColumnWidth(column, widths[column]);
    // Only afterwards do the columns have the width for which rows are measured.
    connect(
        horizontalHeader(), &QHeaderView::sectionResized, this, [this] { resizeRowsToContents(); },
        Qt::QueuedConnection);
}

// Replaces all rows. `otherwise` is kept for the case that `all` is empty.
void FindingsList::show_findings(const einvoice::Findings& all, const QString& otherwise)
{
    einvoice::Findings findings(all.begin(), all.begin() + std::min(all.size(), MOST_ROWS));
    // One more row tells how many were left out: of 1000 findings 200 are shown, and row 201 names
    // the other 800.
    if (findings.size() < all.size())
        findings.push_back({.severity = einvoice::Severity::info,
            .message = std::to_string(all.size() - findings.size()) + " weitere nennt der Prüfbericht."});
    otherwise_ = otherwise;
    const auto& theme = applied_theme();
    clearContents();
    setRowCount(static_cast<int>(findings.size()));
    for (int row = 0; row < rowCount(); ++row) {
        const auto& finding = findings[row];
        const auto& look = look_of(finding.severity);
        const auto color = mark_color(theme, look.tone);
        auto* sign = make_cell(QString::fromUtf8(look.sign), color, QFont::Bold);
        sign->setTextAlignment(Qt::AlignHCenter | Qt::AlignTop);
        sign->setData(Qt::AccessibleTextRole, QString::fromUtf8(look.name));
        auto* where = make_cell(breakable(place_of(finding)), theme.color("text_muted"));
        where->setToolTip(to_qt(finding.place));
        setItem(row, 0, sign);
        setItem(row, 1,
            make_cell(to_qt(finding.rule.empty() ? finding.term : finding.rule), color, QFont::Medium));
        setItem(row, 2, where);
        auto* what = make_cell(to_qt(finding.message), theme.color("text"));
        what->setToolTip(to_qt(finding.official));
        setItem(row, 3, what);
    }
    resizeRowsToContents();
    // Going from no rows to no rows changes nothing in the table itself, yet `otherwise_` may be
    // new and has to be painted.
    viewport()->update();
}

void FindingsList::paintEvent(QPaintEvent* event)
{
    QTableWidget::paintEvent(event);
    if (rowCount() > 0)
        return;
    // A table scrolls its content in the viewport, so the painter must be opened on that and not
    // on the widget.
    QPainter painter(viewport());
    painter.setPen(QColor(to_qt(applied_theme().color("text_muted"))));
    painter.drawText(
        viewport()->rect().adjusted(GAP_CARD, GAP_CARD, -GAP_CARD, -GAP_CARD), Qt::TextWordWrap, otherwise_);
}

}
