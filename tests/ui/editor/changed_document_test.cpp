/*
 * Plays stories, lists of single entries, on a real editor and compares the outcome with a fresh
 * document that gets only the last values. fault_after does this: play enters the story and
 * answers those values, papers takes the document and its letter, the same is done with the values
 * alone, and differences names each place that is not the same. Some stories are fixed and the
 * others random; one that fails is shortened before it is shown. All of them share one window, so
 * each play begins with a new document.
 */
#include "answers.h"
#include "ui/shell/window_test.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/time.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "sales/document/normalized.h"
#include "sales/document/same_contents.h"
#include "sales/store/sales_repository.h"
#include "support/shortened.h"
#include "ui/editor/document_editor.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/shell/main_window.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/positions/position_line.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <fmt/format.h>
#include <map>
#include <random>

// Whatever follows from a choice has to follow each time that it is made. So a document that was changed in
// any way says the same as one into which the last values were typed at once.

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// The name is that of a widget in the editor, or one that enter_beside_fields knows. A value may
// also be the name of a button, such as due_in_14_days, which is then pressed.
struct Field {
    std::string_view name;
    std::vector<const char*> values; // days are counted from today
};

// In the order in which a new document is filled in.
const Field FIELDS[] = {
    {"doc_type", {"INVOICE", "OFFER", "OC"}},
    {"language", {"de", "en"}},
    {"company", {"Nord GmbH", "Süd GmbH", "Kleinbetrieb"}},
    {"customer", {"Meier", "Stadt Kiel", "Wiener Bau", "Zürich AG"}},
    {"invoice_variant",
        {"STANDARD", "DOWN_PAYMENT", "FINAL_INVOICE", "CORRECTION_INVOICE", "CANCELLATION_INVOICE",
            "CREDIT_NOTE"}},
    {"preceding_number", {"RE-1", "RE-2"}},
    {"doc_date", {"+0", "+3", "+40"}},
    {"service_date", {"-3"}},
    {"service_period_end", {"-2"}},
    {"del_date", {"-4"}},
    {"terms_payment_days", {"30", ""}},
    {"due_date", {"+60", "due_in_14_days"}},
    {"valid_until", {"+60", "valid_4_weeks"}},
    {"currency", {"EUR", "CHF"}},
    {"unit_price", {"100", "250"}},
    {"tax", {"19", "7", "AE", "G"}},
    {"discount", {"5", "10"}},
    {"prepayment", {"11,90"}},
    {"payment_means", {"58 - SEPA-Überweisung", "59 - SEPA-Lastschrift", "10 - Barzahlung"}},
    {"iban", {"DE75512108001245126199"}},
    {"payment_mandate_id", {"M-1"}},
    {"payment_creditor_id", {"G-1"}},
    {"payment_terms_text", {"2 % Skonto"}},
    {"po_ref", {"B-1"}},
    {"buyer_ref", {"R-1"}},
    {"del_city", {"Bonn"}},
    {"tax_rep_name", {"Lang"}},
    {"text_footer", {"Bis bald"}},
    {"text_notes", {"Eilt"}},
};

// What goes on purpose when another one is chosen: the user says it again.
const Field GOES_WITH[] = {
    {"doc_type", // has its own texts and days, and only an invoice corrects another or was paid in advance
        {"invoice_variant", "preceding_number", "service_date", "service_period_end", "del_date",
            "prepayment", "text_footer", "text_notes"}},
    {"language", {"text_footer"}},
    {"company", {"iban", "payment_creditor_id", "tax_rep_name", "tax"}}, // were its own
    {"customer", // they were his, and his country may be the reason for the tax
        {"preceding_number", "tax", "prepayment", "payment_means", "payment_mandate_id", "po_ref",
            "buyer_ref", "del_city"}},
    {"terms_payment_days", {"due_date"}}, // says when to pay, too
    {"invoice_variant", {"tax", "prepayment"}}, // a cancellation has those of the invoice that it names
    {"preceding_number", {"tax", "prepayment"}},
};

// Where a changed document says something else, or says it in another way.
constexpr std::string_view MAY_DIFFER[] = {
    "/doc/document_id", // a stored one had a number before
    "/doc/valid_until", // an offer has its own
    "/payment/due_date", // an offer shows none, an invoice has it at other places, too
    "/prepayments/0/currency", // as the money came
    "/texts/payment_text", // the letter says the same with the usual one and without
};

struct Step {
    std::string_view field; // empty: the document is saved and opened again
    std::string value = {};
};
using Story = std::vector<Step>;

// Lists the steps for the message of a failed test, one on each line.
std::string text_of(const Story& story)
{
    std::string text;
    for (const auto& [field, value] : story)
        text += field.empty() ? "\n  save and open again" : fmt::format("\n  {}: {}", field, value);
    return text;
}

// One line for each place where they differ: /due_date: "2026-01-31", not "2026-02-14"
std::string differences(const Json& changed, const Json& typed, const std::string& place = {})
{
    // The places that may differ are compared whole and begin with a slash. Those in the letter
    // begin with "letter", so no exception holds for them.
    if (sales::same_contents(changed, typed) || std::ranges::count(MAY_DIFFER, place) > 0)
        return {};
    std::string found;
    if (changed.is_object() && typed.is_object()) {
        // Holds the keys of both sides, so a key that only one of them has is visited too. For
        // {"a": 1, "b": 2} and {"a": 1, "b": 3} the answer is one line: /b: 2, not 3.
        auto both = typed;
        both.update(changed);
        for (const auto& [key, value] : both.items())
            if (!sales::same_contents({{key, get(changed, key)}}, {{key, get(typed, key)}}))
                found += differences(get(changed, key), get(typed, key), place + '/' + key);
    } else if (changed.is_array() && changed.size() == typed.size()) {
        // Goes by position, which makes sense only for lists of the same length; others are shown
        // whole by the last branch.
        for (size_t i = 0; i < changed.size(); ++i)
            found += differences(changed[i], typed[i], fmt::format("{}/{}", place, i));
    } else {
        found = fmt::format("\n{}: {}, not {}", place, changed.dump(), typed.dump());
    }
    return found;
}

class ChangedDocument : public ui::test::WindowTest {
protected:
    ChangedDocument()
        : window_(
            {{"Stammdaten", [](AppContext& app, QWidget* parent) { return new MasterDataTab(app, parent); }},
                {"Dokumenteditor",
                    [](AppContext& app, QWidget* parent) { return new DocumentEditor(app, parent); }}}),
          editor_(*window_.neighbour<DocumentEditor>())
    {
        auto& store = *window_.repositories().repo();
        // With these on, a new document gets texts of its own accord, and those have to follow
        // later choices as well.
        store.set_settings({{"use_default_payment", "1"}, {"use_default_intro", "1"}});
        // Each has its own bank account, and the last one charges no tax as a small business, so a
        // change of company has something to leave behind.
        const parties::Company companies[] = {{.name = "Nord GmbH", .iban = "DE1", .bic = "N"},
            {.name = "Süd GmbH", .iban = "DE2", .bic = "S"},
            {.name = "Kleinbetrieb", .iban = "DE3", .bic = "K", .small_business = true}};
        for (const auto& company : companies)
            parties::Companies(store).upsert_company(company);
        // They differ in what a document takes from its customer: one has a global id, one lives
        // in Austria, and one in Switzerland has an electronic address.
        const parties::Customer customers[] = {{.customer_number = "K1", .name = "Meier"},
            {.customer_number = "K2", .name = "Stadt Kiel", .global_id = "04011000-12345-67"},
            {.customer_number = "K3", .name = "Wiener Bau", .country_code = "AT"},
            {.customer_number = "K4",
                .name = "Zürich AG",
                .country_code = "CH",
                .endpoint_id = "post@zh.ch"}};
        for (const auto& customer : customers)
            parties::Customers(store).upsert_customer(customer);
        issue("RE-1", "2026-01-07", 19);
        issue("RE-2", "2026-01-08", 0);
        // The editor was made before these companies, customers and invoices were stored, so its
        // lists have to be read again.
        editor_.document().refresh_lists();
        window_.select_tab("Dokumenteditor");
        window_.setUpdatesEnabled(false); // nobody looks
    }

    // Stores a final invoice past the editor, for corrections and cancellations to refer to. A
    // rate of 0 makes its seller a small business, so RE-1 and RE-2 bring different taxes along.
    void issue(const char* number, const char* date, int tax_rate)
    {
        Json invoice = {{"doc_id", number}, {"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"doc", {{"document_date", date}}}, {"invoice", {{"service_date", date}}},
            {"seller", {{"name", "Nord GmbH"}, {"small_business", tax_rate == 0}}},
            {"lines", {{{"description", "Anstrich"}, {"unit_price", 100}, {"tax_rate", tax_rate}}}}};
        window_.repositories().sales_repo()->save_document_snapshot(invoice);
    }

    static void choose(QComboBox* list, const QString& entry)
    {
        // Looks for the stored value first and for the visible text only if there is none, as the
        // stories name entries in either way.
        const int place = list->findData(entry);
        list->setCurrentIndex(place < 0 ? list->findText(entry) : place);
        // The editor is to react as to a user, whose choice Qt reports by this signal and not when
        // code sets the index.
        emit list->activated(list->currentIndex());
    }

    // Takes a rate such as "19" or a category such as "AE". A rate means category S first and then
    // the rate itself; for another category no rate is chosen.
    void choose_tax(const QString& tax)
    {
        auto& line = *editor_.findChild<PositionLine*>();
        if (!line.details_open())
            line.toggle_details();
        const bool is_rate = tax[0].isDigit();
        choose(child<QComboBox>(line, "vat_category"), is_rate ? "S" : tax);
        if (is_rate)
            choose(child<QComboBox>(line, "tax_rate"), tax);
    }

    // What is entered in dialogs or in lines of its own.
    bool enter_beside_fields(const Step& step, const QString& value)
    {
        auto& document = editor_.document();
        if (step.field == "language")
            window_.set_pdf_language(value);
        else if (step.field == "tax")
            choose_tax(value);
        else if (step.field == "discount")
            document.change_form([&](sales::EditorForm& form) {
                // Replaces the whole list, so a later discount takes the place of the former one
                // instead of adding to it. The rows of the prepayment below work the same way.
                form.allowances
                    = {{{"percent", value.toInt()}, {"reason", "Treue"}, {"tax_category_code", "S"}}};
            });
        else if (step.field == "prepayment")
            document.change_form([&](sales::EditorForm& form) {
                form.prepay_rows = {{.description = "Anzahlung",
                    .reference = "AZ",
                    .tax_rate = "19",
                    .amount_gross = step.value}};
            });
        else
            return false;
        return true;
    }

    // False where the field is of no use.
    bool enter(const Step& step)
    {
        // A sign marks a day: on 28 January "+3" becomes the 31st in ISO form. An empty value is
        // allowed, as its first character is then the terminating null.
        const bool is_day = step.value[0] == '+' || step.value[0] == '-';
        const auto value = to_qt(is_day ? to_iso(add_days(today(), std::stoi(step.value))) : step.value);
        // Comes before the search for a widget, since these names do not stand for an ordinary
        // field.
        if (enter_beside_fields(step, value))
            return true;
        auto* field = child(editor_, std::string(step.field).c_str());
        // A user could not type here either. The answer false keeps the value out of what play
        // remembers, so it is not typed into the second document.
        if (!field->isEnabled())
            return false;
        // Asked before the kind of field, because a button fills the field in its own way, while
        // its name typed as text would be no date.
        if (auto* button = editor_.findChild<QPushButton*>(value)) {
            button->click();
        } else if (auto* list = qobject_cast<QComboBox*>(field)) {
            choose(list, value);
        } else if (auto* text = qobject_cast<QPlainTextEdit*>(field)) {
            text->setPlainText(value);
        } else if (auto* line = qobject_cast<QLineEdit*>(field)) {
            line->setText(value);
            // setText sends neither of these two signals; without them the editor would not learn
            // that a user typed something and left the field.
            emit line->textEdited(value);
            emit line->editingFinished();
        }
        return true;
    }

    void save_and_open_again()
    {
        auto* number = child<QLineEdit>(editor_, "doc_number");
        // Numbers come from a counter that runs on through all stories, so no saved document meets
        // another with the same number.
        if (number->text().isEmpty())
            number->setText(QString("E-%1").arg(++number_));
        EXPECT_TRUE(editor_.save());
        // A copy, because opening the document replaces the form that the type and id are read
        // from.
        const auto form = editor_.document().form();
        EXPECT_TRUE(window_.open_document(to_qt(form.current_doc_type), to_qt(form.current_doc_id)));
    }

    // Answers the last value of each field.
    Story play(const Story& story)
    {
        // Remembers just the latest value of each field, and only where the field took it.
        std::map<std::string_view, std::string> values;
        const auto take = [&](const Step& step) {
            if (step.field.empty())
                save_and_open_again();
            else if (enter(step))
                values[step.field] = step.value;
            QApplication::processEvents(); // the rest of the form follows
            // processEvents leaves out widgets that wait for deleteLater. Without this line a
            // removed one could still be found by its name and be filled in instead of its
            // successor.
            QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        };
        editor_.new_document("INVOICE");
        // Goes through take like any step, so the company is among the answered values even when
        // the story never names one.
        take({"company", "Nord GmbH"});
        for (const auto& step : story) {
            take(step);
            // After a choice, the fields that it may clear are entered again with their remembered
            // values: after a new customer, say, the prepayment. This goes one level deep, since
            // the entries made here do not look up the table themselves.
            for (const auto& [choice, fields] : GOES_WITH)
                for (const std::string_view field : fields)
                    if (choice == step.field && values.contains(field))
                        take({field, values[field]});
        }
        Story last;
        // The order is that of FIELDS and not of the story, with each field once, as in a document
        // that is filled in from top to bottom.
        for (const auto& field : FIELDS)
            if (values.contains(field.name))
                last.push_back({field.name, values[field.name]});
        return last;
    }

    // The document is the data itself, the letter what a reader sees of it; a leftover may show in
    // just one of them.
    struct Papers {
        Json document;
        Json letter;
    };
    Papers papers()
    {
        // Both documents get the same number, else one saved on the way as E-1 would differ from
        // one that never was.
        child<QLineEdit>(editor_, "doc_number")->setText("RE-7");
        const auto build = editor_.document().build_without_database();
        EXPECT_EQ(build.error, "");
        const auto& type = editor_.document().form().current_doc_type;
        // Normalized, so that only contents are compared and not the way in which they happen to
        // be stored.
        return {sales::normalized(build.snapshot),
            pdf::build_letter(pdf::prepare_for_rendering(build.snapshot, type), pdf::letter_kind(type),
                pdf::LetterLanguage(pdf::written_language(build.snapshot)))};
    }

    // An empty answer means that both documents say the same. The second play gets only the values
    // that the first one answered, and papers has to be called before it, as it starts a new
    // document in the same editor.
    std::string fault_after(const Story& story)
    {
        const auto values = play(story);
        const auto changed = papers();
        play(values);
        const auto typed = papers();
        return differences(changed.document, typed.document)
            + differences(changed.letter, typed.letter, "letter");
    }

    // Stays before editor_, which refers to a widget that this window owns.
    App window_;
    DocumentEditor& editor_;
    int number_ = 0;
};

Story random_story(std::mt19937& random)
{
    // Three to eight steps, as the remainder lies between 0 and 5. Plain remainders of the
    // generator give the same stories with each standard library, which the distributions of the
    // library do not promise.
    Story story(3 + random() % 6);
    for (auto& step : story)
        if (const auto place = random() % (std::size(FIELDS) + 2); place < std::size(FIELDS)) {
            const auto& [name, values] = FIELDS[place];
            step = {name, values[random() % values.size()]};
        }
    return story;
}

}

TEST_F(ChangedDocument, SaysTheSameAsOneThatWasTypedAtOnce)
{
    // Counts the fixed stories too, so more of those mean fewer random ones.
    constexpr size_t STORIES = 60;
    std::vector<Story> stories = {
        // These have failed once.
        {{}, {"doc_type", "OFFER"}},
        {{"doc_type", "OFFER"}, {"language", "en"}, {"doc_type", "INVOICE"}},
        {{"del_date", "-4"}, {"invoice_variant", "CORRECTION_INVOICE"}, {"preceding_number", "RE-1"}},
        {{"terms_payment_days", "30"}, {"terms_payment_days", ""}},
        {{"doc_type", "OFFER"}, {"terms_payment_days", "30"}, {"doc_type", "INVOICE"}},
        {{"doc_type", "OC"}, {"doc_date", "+40"}, {"doc_type", "OFFER"}, {"doc_type", "INVOICE"}},
    };
    std::mt19937 random(qEnvironmentVariableIntValue("ORVEDO_RANDOM_SEED")); // 0: the same ones each time
    while (stories.size() < STORIES)
        stories.push_back(random_story(random));
    // Wraps all the stories, because a choice or a save may raise a message at any step, and the
    // test would hang until it was answered.
    ui::test::accept_messages([&] {
        for (const auto& story : stories) {
            if (fault_after(story).empty())
                continue;
            // Plays the story again with fewer steps and keeps a shorter one as long as it still
            // fails, so the message shows little beside what is needed.
            const auto few = orvedo::test::shortened(
                story, [&](const Story& fewer) { return !fault_after(fewer).empty(); });
            // Leaves the surrounding lambda, so the test ends with the first story that fails. The
            // fault is worked out anew, as the shortened story may fail in another place than the
            // full one.
            FAIL() << "Changed in these steps, the document says:" << text_of(few) << fault_after(few);
        }
    });
}
