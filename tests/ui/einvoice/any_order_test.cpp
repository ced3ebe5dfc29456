/*
 * Plays the same steps twice, with clicks and keys in a window and in a small model, and compares
 * the six sums of both. random_steps() makes a sequence, fault_after() runs it through
 * AnyOrder::play() and PlainInvoice::play() and words the difference, and a failing sequence is
 * cut down by replaying shorter ones. Another test performs fixed deeds in shuffled orders and
 * expects one gross total on screen, in the stored document and in what is derived from it. One
 * window serves all sequences of a test, so each has to start with begin().
 */
#include "einvoice/mapping/document_mapping.h"
#include "exports/runs/booked_amounts.h"
#include "foundation/json_access.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "sales/form/form_export.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/settlement.h"
#include "support/shortened.h"
#include "ui/editor/answers.h"
#include "ui/editor/document_editor.h"
#include "ui/einvoice/einvoice_tab.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/positions/position_line.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <fmt/format.h>
#include <map>
#include <random>

// Whatever a person does to an invoice, and in whatever order: its amounts are those of plain arithmetic.
// Steps are played in the real window. What they come to is worked out here, in whole cents.

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// The values index NAMES in Step::text(), so a new act needs its text at the same place there,
// besides a case in both play() methods.
enum class Act {
    add_position,
    remove_position,
    set_quantity,
    set_price, // in units of ten cents, so that the share of a position has no parts of a cent
    set_price_in_einvoice_form,
    set_rate,
    set_tax_free, // reverse charge
    set_line_discount, // in percent; 0 takes it away
    set_line_charge,
    set_fixed_line_discount, // in euros
    set_discount, // in percent, on the whole document
    set_discount_in_einvoice_form,
    set_fixed_discount, // in euros, at 19 %
    set_charge,
    set_fixed_charge,
    add_down_payment, // in euros, 19 % VAT included
    add_net_down_payment, // without VAT
    reopen,
};
// Told apart by its value alone, so random_steps() must not pick it as an ordinary number.
constexpr int MISTYPED = -99; // "95 EUR" in the place of a number

struct Step {
    Act act;
    int position = 0; // counted from 0; the last one when there are fewer
    int value = 0;

    std::string text() const
    {
        constexpr const char* NAMES[] = {"add position", "remove position {0}", "position {0}: quantity {1}",
            "position {0}: price {1} × 0.10", "e-invoice form, position {0}: price {1} × 0.10",
            "position {0}: VAT {1} %", "position {0}: reverse charge", "position {0}: discount {1} %",
            "position {0}: charge {1} %", "position {0}: discount {1} €", "whole invoice: discount {1} %",
            "e-invoice form: discount {1} %", "discount of {1} € at 19 %", "whole invoice: charge {1} %",
            "charge of {1} € at 19 %", "down payment of {1} €", "down payment of {1} € without VAT",
            "save and open again"};
        // Positions are told from 1, so position 0 reads "position 1". It is the position asked
        // for, even where play() falls back to the last row, and a mistyped entry shows as -99.
        return fmt::format(fmt::runtime(NAMES[size_t(act)]), position + 1, value);
    }
};
using Steps = std::vector<Step>;

std::string text_of(const Steps& steps)
{
    std::string text;
    for (const auto& step : steps)
        text += "\n  " + step.text();
    return text;
}

// --- the amounts, worked out by hand

struct Amounts {
    // Discounts and charges of single positions are already in here; discount and charge below
    // hold those of the whole invoice.
    long long net = 0; // of the positions
    long long discount = 0;
    long long charge = 0;
    long long tax = 0;
    long long gross = 0;
    long long due = 0; // without its sign

    bool operator==(const Amounts&) const = default;
    std::string text() const
    {
        return fmt::format(
            "net {} − {} + {}, VAT {}, gross {}, due {} cents", net, discount, charge, tax, gross, due);
    }
};

// Rounds halves away from zero. 3 % of 50 cents is 150 hundredths, plus 50 makes 200, so 2 cents;
// for -50 cents it is -2. Division cuts towards zero, so adding 50 to a negative amount as well
// would give -1.
long long percent_of(long long cents, int percent)
{
    const auto hundredths = cents * percent;
    return (hundredths + (hundredths < 0 ? -50 : 50)) / 100;
}

// A discount or charge: a share, or an amount in cents.
struct Adjustment {
    int percent = 0;
    long long fixed = 0;

    // play() fills either the share or the fixed amount, and the other stays 0, so the sum is
    // whichever was set. A default Adjustment comes to 0.
    long long of(long long cents) const { return fixed + percent_of(cents, percent); }
    bool operator==(const Adjustment&) const = default;
};

// The model that the window is measured against. It holds just the state that moves the sums, and
// its play() must treat a step as AnyOrder::play() does, down to the row that is hit when the
// position is too high.
class PlainInvoice {
public:
    void play(const Step& step)
    {
        // Position 2 of two rows means the second one. This needs at least one row, which the
        // cases below preserve. The reference is void once positions_ grows or shrinks, so adding
        // and removing do not use it afterwards.
        auto& position = positions_[std::min<size_t>(step.position, positions_.size() - 1)];
        const Adjustment share{.percent = step.value};
        const Adjustment amount{.fixed = step.value * 100};
        switch (step.act) {
        case Act::add_position:
            positions_.emplace_back();
            break;
        case Act::remove_position:
            positions_.erase(positions_.begin() + (&position - positions_.data()));
            // Deleting the only row leaves a fresh blank one in its place.
            if (positions_.empty())
                positions_.emplace_back();
            break;
        case Act::set_quantity:
            position.quantity = step.value;
            break;
        case Act::set_price:
        case Act::set_price_in_einvoice_form:
            // Belongs to the row: a later readable price clears it, and so does deleting the row.
            // The price of 0 is never compared, since fault_after() stops before the sums while
            // something is mistyped.
            position.is_mistyped = step.value == MISTYPED;
            position.price = position.is_mistyped ? 0 : step.value * 10;
            break;
        case Act::set_rate:
            position.rate = step.value;
            break;
        case Act::set_tax_free:
            position.is_tax_free = true;
            position.rate = 0;
            break;
        case Act::set_line_discount:
            position.discount = share;
            break;
        case Act::set_line_charge:
            position.charge = share;
            break;
        case Act::set_fixed_line_discount:
            position.discount = amount;
            break;
        case Act::set_discount:
        case Act::set_discount_in_einvoice_form:
            // Stays set until another discount step replaces the entry. A discount replaces the
            // one before it, whether share or fixed amount; they do not add up.
            is_mistyped_ = step.value == MISTYPED;
            discount_ = is_mistyped_ ? Adjustment() : share;
            break;
        case Act::set_fixed_discount:
            is_mistyped_ = false;
            discount_ = amount;
            break;
        case Act::set_charge:
        case Act::set_fixed_charge:
            if (!is_mistyped_) // its dialog shows the discount too, and does not close over it
                charge_ = step.act == Act::set_charge ? share : amount;
            break;
        case Act::add_down_payment:
        case Act::add_net_down_payment:
            paid_ += step.value * 100;
            break;
        case Act::reopen: // rows that nobody has filled in are not stored
            // With something mistyped the invoice cannot be saved, so its rows stay as they are.
            // If all rows are blank none is erased, as positions_ would otherwise be empty and the
            // next step would have no row to hit.
            if (!is_mistyped() && !std::ranges::all_of(positions_, &Position::is_blank))
                std::erase_if(positions_, [](const auto& each) { return each.is_blank(); });
            break;
        }
    }

    bool is_mistyped() const
    {
        return is_mistyped_ || std::ranges::any_of(positions_, &Position::is_mistyped);
    }

    // Nets are gathered by tax group, the discount and charge of the whole invoice are taken off
    // or added per group, and VAT is rounded once per group. With 2250.00 at 19 %, 99.90 at 7 %
    // and 3 % discount, the groups lose 67.50 and 3.00, and VAT is 414.68 + 6.78.
    Amounts amounts() const
    {
        using Tax = std::pair<bool, int>; // reverse charge, and the rate
        std::map<Tax, long long> taxed;
        Amounts sum;
        for (const auto& position : positions_) {
            const auto full = position.quantity * position.price;
            // Both are shares of the full amount, not of each other's result: 100.00 with 10 %
            // discount and 20 % charge is 110.00, not 108.00.
            const auto net = full - position.discount.of(full) + position.charge.of(full);
            taxed[{position.is_tax_free, position.rate}] += net;
            sum.net += net;
        }
        // Fixed amounts are counted once, here. The loop below therefore uses percent_of() and not
        // Adjustment::of(), which would add them again for each tax group.
        sum.discount = discount_.fixed;
        sum.charge = charge_.fixed;
        for (auto& [tax, net] : taxed) {
            const auto discount = percent_of(net, discount_.percent);
            const auto charge = percent_of(net, charge_.percent);
            sum.discount += discount;
            sum.charge += charge;
            // Changed only after both shares are worked out, so that they have the same base. As
            // net is a reference, the VAT loop below sees the reduced amount.
            net += charge - discount;
        }
        // Fixed amounts count at 19 % even if no position does; the group is then created here and
        // may be negative. A discount of 5 € on an invoice with 7 % positions alone gives -500
        // cents and -95 cents of VAT.
        taxed[{false, 19}] += charge_.fixed - discount_.fixed;
        for (const auto& [tax, net] : taxed)
            sum.tax += percent_of(net, tax.second);
        sum.gross = sum.net - sum.discount + sum.charge + sum.tax;
        // Paying 400 € on an invoice of 100 € gives 300 €, the same as owing 300 €.
        sum.due = std::abs(sum.gross - paid_);
        return sum;
    }

private:
    struct Position {
        long long quantity = 1;
        long long price = 0;
        int rate = 0; // none is chosen yet
        bool is_tax_free = false;
        Adjustment discount;
        Adjustment charge;
        bool is_mistyped = false;

        bool is_blank() const
        {
            // The VAT rate is left out on purpose of the rule: a row with just a rate chosen is
            // still blank, while one with quantity 2 and no price is not.
            return quantity == 1 && price == 0 && discount == Adjustment() && charge == Adjustment();
        }
    };
    // One blank row, as in a new invoice. The 1 is a count, since an int does not convert to a
    // Position.
    std::vector<Position> positions_{1};
    Adjustment discount_;
    bool is_mistyped_ = false;
    Adjustment charge_;
    long long paid_ = 0;
};

// --- the same in the window

constexpr const char* OF_ALLOWANCE = "z.B. Mengenrabatt 10%";

// Plays steps in a window with both tabs, editor and e-invoice form, and reads the sums back.
// Steps expect the editor to be the selected tab, so whatever switches to the e-invoice form has
// to switch back.
class AnyOrder : public ui::test::WindowTest {
protected:
    AnyOrder()
        : window_({{"Dokumenteditor",
                       [](AppContext& app, QWidget* parent) { return new DocumentEditor(app, parent); }},
            {"E-Rechnung",
                [](AppContext& app, QWidget* parent) { return new EInvoiceTab(app, {}, parent); }}}),
          editor_(*window_.neighbour<DocumentEditor>()), tab_(*window_.neighbour<EInvoiceTab>())
    {
        window_.resize(1440, 900);
        window_.show();
        window_.select_tab("Dokumenteditor");
    }

    sales::SalesRepository& repository() { return *window_.repositories().sales_repo(); }

    // The number goes up with each invoice, so one saved in an earlier sequence or replay is not
    // overwritten or opened by mistake.
    void begin()
    {
        editor_.new_document("INVOICE");
        child<QLineEdit>(editor_, "doc_number")->setText(QString("RE-%1").arg(++number_));
    }

    std::vector<PositionLine*> lines() const { return lines(editor_); }
    // Rows come back from top to bottom, since findChildren() follows the order of the children,
    // not the screen. isHidden() is asked rather than isVisible(), which would also be false for
    // rows of a tab that is not in front.
    static std::vector<PositionLine*> lines(const QWidget& tab)
    {
        std::vector<PositionLine*> shown;
        for (auto* line : tab.findChildren<PositionLine*>())
            if (!line->isHidden())
                shown.push_back(line);
        std::ranges::sort(shown, {}, [](const PositionLine* line) { return line->y(); });
        return shown;
    }

    // Keys replace the selected text and make the field emit textEdited, which setText() does not.
    // An empty text would send no keys and leave the old entry standing.
    static void type(QLineEdit* field, const QString& text)
    {
        field->selectAll();
        QTest::keyClicks(field, text);
    }

    // Writes a decimal comma: 33.3 becomes "33,30". Comparing a double with MISTYPED is exact
    // here, since small whole numbers have no rounding error.
    static QString written(double number)
    {
        return number == MISTYPED ? "95 EUR" : QString::number(number, 'f', 2).replace('.', ',');
    }

    // setCurrentIndex() does not emit activated, which Qt keeps for choices by the user, so it is
    // emitted by hand. An unknown entry gives index -1 and empties the choice.
    static void choose(QComboBox* box, const QString& entry)
    {
        box->setCurrentIndex(box->findText(entry));
        emit box->activated(box->currentIndex());
    }

    // Presses the button and puts one entry in the place of those that its dialog shows.
    void enter_adjustment(QPushButton* opens, const char* adds, const char* field, int value)
    {
        // Has to be queued before the click at the end, which does not return until the modal
        // dialog is closed.
        QTimer::singleShot(0, &window_, [=] {
            auto& dialog = *QApplication::activeModalWidget();
            const bool is_charge = adds == std::string_view("add_charge");
            // A card is a frame with a reason field as its direct child; frames further out, which
            // contain cards, do not match. Only cards of the kind being entered are removed, so a
            // new charge leaves the discount in place.
            for (auto* card : dialog.findChildren<QFrame*>())
                if (auto* reason = card->findChild<QLineEdit*>("reason", Qt::FindDirectChildrenOnly);
                    reason && is_charge == (reason->placeholderText() != OF_ALLOWANCE))
                    child<QPushButton>(*card, "remove")->click();
            // With 0 the old entry is taken away and none is added, which equals the Adjustment of
            // 0 % in PlainInvoice.
            if (value != 0) {
                child<QPushButton>(dialog, adds)->click();
                type(dialog.findChildren<QLineEdit*>(field).last(), QString::number(value));
                type(dialog.findChildren<QLineEdit*>("reason").last(), "Treue");
                // A fixed amount has no positions to take its VAT from. For the whole invoice, 19
                // % is what PlainInvoice::amounts() reckons with.
                if (field == std::string_view("amount")) {
                    choose_data(dialog.findChildren<QComboBox*>("tax_category").last(), "S");
                    choose(dialog.findChildren<QComboBox*>("tax_rate").last(), "19");
                }
            }
            child<QPushButton>(dialog, "ok")->click();
            // The dialog stays open when it holds an entry that cannot be read, such as a mistyped
            // discount. Without cancelling, the click that opened it would never return. The new
            // charge is then lost, as in PlainInvoice::play().
            if (dialog.isVisible())
                child<QPushButton>(dialog, "cancel")->click();
        });
        opens->click();
    }

    static void choose_data(QComboBox* box, const QString& data)
    {
        box->setCurrentIndex(box->findData(data));
        emit box->activated(box->currentIndex());
    }

    // The button that removes it. Allowances and charges stand in one list, told apart by the hint for a
    // reason.
    QPushButton* first_allowance() const
    {
        // Pairs the i-th reason with the i-th "remove" under the same parent, so each entry must
        // have exactly one of both, charges included.
        const auto reasons = tab_.findChildren<QLineEdit*>("reason");
        for (int i = 0; i < reasons.size(); ++i)
            if (reasons[i]->placeholderText() == OF_ALLOWANCE)
                return reasons[i]->parentWidget()->findChildren<QPushButton*>("remove")[i];
        return nullptr;
    }

    void enter_in_einvoice_form(int value)
    {
        window_.select_tab("E-Rechnung");
        QApplication::processEvents();
        while (auto* remove = first_allowance()) {
            remove->click();
            // Carries out pending deletions now. A removed entry that still waits for its deletion
            // would be found again by first_allowance(), and the loop would go on clicking it.
            QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
        if (value != 0) {
            child<QPushButton>(tab_, "add_allowance")->click();
            type(tab_.findChildren<QLineEdit*>("percent").last(), written(value));
            type(tab_.findChildren<QLineEdit*>("reason").last(), "Treue");
        }
        window_.select_tab("Dokumenteditor");
        QApplication::processEvents();
    }

    // Serves both tabs, which differ only in where the rows are looked up. A step value of 333 is
    // typed as "33,30"; MISTYPED is passed on undivided, or written() would not recognise it.
    static void enter_price(const QWidget& tab, const Step& step)
    {
        const auto shown = lines(tab);
        auto& line = *shown[std::min<size_t>(step.position, shown.size() - 1)];
        type(child<QLineEdit>(line, "unit_price"),
            written(step.value == MISTYPED ? MISTYPED : step.value / 10.0));
    }

    void save_and_open_again()
    {
        // Asked before saving, so that the answer of save() is checked against it. An invoice that
        // cannot be saved stays open as it is, and the sequence goes on with it.
        const bool can_save = sales::unreadable_fields(editor_.document().form()).empty();
        ui::test::accept_messages([&] { EXPECT_EQ(editor_.save(), can_save); });
        if (!can_save)
            return;
        const auto number = editor_.document().form().current_doc_id;
        // Clears the editor first, so that what it shows afterwards comes from the stored
        // document. The number has to be read before this, as the form is replaced.
        editor_.new_document("INVOICE");
        ASSERT_TRUE(editor_.open_snapshot(*repository().load_document("INVOICE", number)));
    }

    void play(const Step& step)
    {
        const auto shown = lines();
        // The same fallback to the last row as in PlainInvoice::play(); if they differed, the two
        // would change different rows.
        auto& line = *shown[std::min<size_t>(step.position, shown.size() - 1)];
        const auto value = QString::number(step.value);
        switch (step.act) {
        case Act::add_position:
            child<QPushButton>(line, "add_row")->click();
            break;
        case Act::remove_position:
            child<QPushButton>(line, "delete_row")->click();
            break;
        case Act::set_quantity:
            type(child<QLineEdit>(line, "quantity"), value);
            break;
        case Act::set_price:
            enter_price(editor_, step);
            break;
        case Act::set_price_in_einvoice_form:
            window_.select_tab("E-Rechnung");
            QApplication::processEvents();
            enter_price(tab_, step);
            window_.select_tab("Dokumenteditor");
            break;
        case Act::set_rate:
            choose(child<QComboBox>(line, "tax_rate"), value);
            break;
        case Act::set_tax_free:
            // Toggling details that are already open would close them.
            if (!line.details_open())
                line.toggle_details();
            choose_data(child<QComboBox>(line, "vat_category"), "AE");
            break;
        case Act::set_line_discount:
        case Act::set_line_charge:
        case Act::set_fixed_line_discount:
            if (!line.details_open())
                line.toggle_details();
            enter_adjustment(child<QPushButton>(line, "line_adjustments"),
                step.act == Act::set_line_charge ? "add_charge" : "add_allowance",
                step.act == Act::set_fixed_line_discount ? "amount" : "percent", step.value);
            break;
        case Act::set_discount:
        case Act::set_fixed_discount:
        case Act::set_charge:
            enter_adjustment(child<QPushButton>(editor_, "document_allowances"),
                step.act == Act::set_charge ? "add_charge" : "add_allowance",
                step.act == Act::set_fixed_discount ? "amount" : "percent", step.value);
            break;
        case Act::set_discount_in_einvoice_form:
            enter_in_einvoice_form(step.value);
            break;
        case Act::set_fixed_charge:
            enter_adjustment(
                child<QPushButton>(editor_, "document_allowances"), "add_charge", "amount", step.value);
            break;
        case Act::add_down_payment:
            child<QPushButton>(editor_, "add_prepayment")->click();
            // last() is the down payment just added, as earlier ones stay in the list. Both kinds
            // lower the amount due by the number typed: one as gross, the other as net with no VAT
            // on top.
            type(editor_.findChildren<QLineEdit*>("tax_rate").last(), "19");
            type(editor_.findChildren<QLineEdit*>("gross").last(), value);
            break;
        case Act::add_net_down_payment:
            child<QPushButton>(editor_, "add_prepayment")->click();
            type(editor_.findChildren<QLineEdit*>("net").last(), value);
            break;
        case Act::reopen:
            save_and_open_again();
            break;
        }
        QApplication::processEvents(); // the screen follows
    }

    long long cents(const char* label) const
    {
        return std::llround(child<QLabel>(editor_, label)->text().toDouble() * 100);
    }
    Amounts on_screen() const
    {
        // Filled by place, so the labels must follow the order of the fields in Amounts; the same
        // goes for in_document().
        return {cents("total_net"), cents("total_allowance"), cents("total_charge"), cents("total_tax"),
            cents("total_gross"), cents("total_due")};
    }

    static Amounts in_document(const Json& document)
    {
        const auto amount = [&](const char* key) {
            return std::llround(number_at(document, std::string("amounts.") + key) * 100);
        };
        return {amount("line_net"), amount("allowance_total"), amount("charge_total"), amount("tax_total"),
            amount("total_gross"), std::abs(sales::settle(document).amount_due().to_cents())};
    }

    // What is wrong after these steps, played in a new invoice; empty when all is well.
    std::string fault_after(const Steps& steps)
    {
        begin();
        PlainInvoice plain;
        for (const auto& step : steps) {
            play(step);
            plain.play(step);
        }
        const auto right = plain.amounts();
        const auto build = editor_.document().build_document();
        // A document must be built exactly when nothing is mistyped. Equal values mean that a bad
        // number got through, or that good ones were refused; past this, a failed build is the
        // expected outcome and there are no sums to compare.
        if (build.ok() == plain.is_mistyped())
            return build.ok() ? "\na number that cannot be read is stored" : build.error;
        if (!build.ok())
            return {};
        std::string fault;
        for (const auto& [place, found] :
            {std::pair("screen", on_screen()), std::pair("document", in_document(build.snapshot))})
            if (found != right)
                fault += fmt::format("\n{}: {}\nright:  {}", place, found.text(), right.text());
        return fault;
    }

    App window_;
    DocumentEditor& editor_;
    EInvoiceTab& tab_;
    int number_ = 0;
};

// The numbers of std::mt19937 are fixed by the standard and are used directly with %, so a seed
// gives the same steps everywhere.
Steps random_steps(std::mt19937& random)
{
    const auto pick
        = [&](std::initializer_list<int> values) { return values.begin()[random() % values.size()]; };
    // 3 to 10 steps.
    Steps steps(3 + random() % 8);
    for (auto& step : steps) {
        // The slow ones, which open dialogs and save, are the rarer ones.
        constexpr Act ACTS[] = {Act::add_position, Act::add_position, Act::add_position, Act::remove_position,
            Act::remove_position, Act::set_quantity, Act::set_quantity, Act::set_quantity, Act::set_price,
            Act::set_price, Act::set_price, Act::set_price, Act::set_price_in_einvoice_form, Act::set_rate,
            Act::set_rate, Act::set_rate, Act::set_rate, Act::set_tax_free, Act::set_line_discount,
            Act::set_line_charge, Act::set_fixed_line_discount, Act::set_discount,
            Act::set_discount_in_einvoice_form, Act::set_fixed_discount, Act::set_charge,
            Act::set_fixed_charge, Act::add_down_payment, Act::add_net_down_payment, Act::reopen};
        step.act = ACTS[random() % std::size(ACTS)];
        // May lie beyond the rows there are, as play() falls back to the last one. That also keeps
        // a sequence playable when shortening drops the step that added a row.
        step.position = int(random() % 3);
        switch (step.act) {
        case Act::set_quantity:
            step.value = pick({-1, 2, 3, 10, 1000});
            break;
        case Act::set_price:
        case Act::set_price_in_einvoice_form:
            step.value = pick({1, 5, 333, 1000, 12345, 20000, MISTYPED});
            break;
        case Act::set_rate:
            step.value = pick({0, 7, 19});
            break;
        case Act::set_line_discount:
        case Act::set_line_charge:
            // Tens of percent of a price in tens of cents are whole cents: 10 % of 33.30 is 3.33.
            // Other shares would bring in rounding per position.
            step.value = pick({0, 10, 20, 100});
            break;
        case Act::set_discount_in_einvoice_form:
            step.value = pick({0, 3, 33, MISTYPED});
            break;
        case Act::add_down_payment:
            step.value = pick({400, 7, 2000});
            break;
        default:
            // Also drawn for acts that ignore their value, such as adding a row. A 0 removes the
            // discount or charge.
            step.value = pick({0, 3, 5, 33});
        }
    }
    return steps;
}

}

TEST_F(AnyOrder, AllPlacesStateTheSameAmount)
{
    // Found by description, since the place of a row depends on the order of the deeds.
    const auto line = [&](const char* description) -> PositionLine& {
        for (auto* each : lines())
            if (child<QPlainTextEdit>(*each, "description")->toPlainText() == description)
                return *each;
        throw std::out_of_range(description);
    };
    const auto add = [&](const char* description, const char* price, const char* rate) {
        // Added below the last row, so it is the last one when lines() is read again. The blank
        // row of the new invoice stays above and is not stored.
        child<QPushButton>(*lines().back(), "add_row")->click();
        auto& added = *lines().back();
        child<QPlainTextEdit>(added, "description")->setPlainText(description);
        type(child<QLineEdit>(added, "unit_price"), price);
        choose(child<QComboBox>(added, "tax_rate"), rate);
    };
    struct Deed {
        // An index into deeds. Each one points to an earlier entry, so some deed can always be
        // done and the loop below comes to an end.
        int after; // the deed that must come before, or -1
        std::function<void()> act;
    };
    const Deed deeds[] = {
        {-1, [&] { add("Schrank", "250", "19"); }},
        {-1, [&] { add("Fachbuch", "99,90", "7"); }},
        {-1, [&] { add("Doch nicht", "77,77", "19"); }},
        {-1,
            [&] {
                play({Act::set_discount, 0, 3});
            }},
        {0, [&] { type(child<QLineEdit>(line("Schrank"), "quantity"), "10"); }},
        {0,
            [&] {
                auto& cupboard = line("Schrank");
                cupboard.toggle_details();
                enter_adjustment(
                    child<QPushButton>(cupboard, "line_adjustments"), "add_allowance", "percent", 10);
            }},
        {2, [&] { child<QPushButton>(line("Doch nicht"), "delete_row")->click(); }},
    };
    // 10 × 250 − 10 % = 2250, and 99.90; less 3 %: 2182.50 and 96.90; with 414.68 and 6.78 VAT
    constexpr double RIGHT = 2700.86;

    std::mt19937 random(1);
    for (int order = 0; order < 10; ++order) {
        begin();
        std::string done;
        std::vector<bool> is_done(std::size(deeds));
        while (std::ranges::count(is_done, false) > 0) {
            const auto next = random() % std::size(deeds);
            // Draws again until a deed is open whose predecessor is done: a row must exist before
            // it is changed or deleted.
            if (is_done[next] || (deeds[next].after >= 0 && !is_done[deeds[next].after]))
                continue;
            deeds[next].act();
            is_done[next] = true;
            done += std::to_string(next) + " ";
        }
        QApplication::processEvents();
        SCOPED_TRACE("order " + done);
        EXPECT_EQ(cents("total_gross"), std::llround(RIGHT * 100)) << "screen";
        save_and_open_again();
        QApplication::processEvents();
        EXPECT_EQ(cents("total_gross"), std::llround(RIGHT * 100)) << "screen, opened again";

        const auto number = editor_.document().form().doc_number;
        const auto stored = *repository().load_document("INVOICE", number);
        // Compares doubles exactly, so the stored total has to be rounded to cents; a remainder
        // from adding up would fail here, unlike on screen, where cents() rounds.
        EXPECT_EQ(number_at(stored, "amounts.total_gross"), RIGHT) << "stored document";
        const auto letter = pdf::build_letter(pdf::prepare_for_rendering(stored, "INVOICE"),
            pdf::LetterKind::invoice, pdf::LetterLanguage("de"));
        EXPECT_EQ(text_at(letter["totals"].back(), "amount"), "2.700,86") << "paper";
        EXPECT_EQ(einvoice::map_document(stored).totals.gross->to_double(), RIGHT) << "e-invoice";
        EXPECT_EQ(exports::read_booked_amounts(stored, number).total.to_double(), RIGHT) << "booking batch";
        const auto listed = repository().list_invoices_for_archive({.search = number});
        EXPECT_EQ(listed.back().gross, RIGHT) << "list";
    }
}

TEST_F(AnyOrder, TheWindowComesToTheSameAsPlainArithmetic)
{
    constexpr int SEQUENCES = 200;
    std::mt19937 random(qEnvironmentVariableIntValue("ORVEDO_RANDOM_SEED")); // 0: the same ones each time
    for (int i = 0; i < SEQUENCES; ++i) {
        const auto steps = random_steps(random);
        if (fault_after(steps).empty())
            continue;
        // Each trial replays the shorter sequence in an invoice of its own, so trials do not
        // affect each other. FAIL() then ends the test at the first sequence that goes wrong.
        const auto few
            = orvedo::test::shortened(steps, [&](const Steps& fewer) { return !fault_after(fewer).empty(); });
        FAIL() << "sequence " << i << ", shortened:" << text_of(few) << fault_after(few);
    }
}
