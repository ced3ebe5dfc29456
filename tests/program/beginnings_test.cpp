/*
 * Opens documents in the editor in the ways that the table at the end lists and compares the
 * values each one starts with against an expected row. The fixture issues an offer, an order and
 * an invoice under one state of the company and then changes the company, so a value from the
 * wrong source shows as a different word. For each row a lambda drives the window, defaults()
 * reads form and built snapshot back, and the document is dropped. The rows share one window and
 * one store, so that drop and the order of the setup matter.
 */
#include "../../src/tabs.h"

#include "foundation/json_access.h"
#include "foundation/legacy/core_files.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "sales/form/form_presets.h"
#include "sales/form/preset_files.h"
#include "sales/related/series.h"
#include "sales/rules/draft.h"
#include "sales/steps/series_draft.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/stored_document.h"
#include "ui/editor/answers.h"
#include "ui/editor/document_editor.h"
#include "ui/editor/presets.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/workflow/editor_integration.h"

#include <QComboBox>
#include <QLineEdit>
#include <fmt/format.h>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// What a document has before anybody types. Days are counted from today.
struct Defaults {
    // Written by day(): "today", "+30" for a later day, or the plain date if it is past.
    std::string date;
    std::string until; // an invoice is to be paid, or an offer holds
    std::string service;
    std::string terms;
    // Joined by " | ", so an empty text leaves a gap between the bars.
    std::string texts; // the first words of introduction, payment and closing
    std::string language;
    // One word if account and logo come from the same state of the company; otherwise both are
    // spelled out, as in "present with logo former".
    std::string company; // whose account and logo it has
    // "none" for a small business, "VAT" for others.
    std::string tax;
    // "proposed" if it equals the number that the form suggests; otherwise the number itself,
    // which may be empty.
    std::string number;

    // Compares member by member, so a new field takes part without a change here. The list of
    // cells in the printing below has to be extended by hand.
    bool operator==(const Defaults&) const = default;
    // GoogleTest prints both rows with this when they differ. The cells come in the order of the
    // table's columns, so the output can be read against a row.
    friend std::ostream& operator<<(std::ostream& out, const Defaults& row)
    {
        for (const auto* cell : {&row.date, &row.until, &row.service, &row.terms, &row.texts, &row.language,
                 &row.company, &row.tax, &row.number})
            out << '"' << *cell << "\", ";
        return out;
    }
};

// Since an offer, an order and an invoice were issued, the company has got another account and logo, and has
// become a small business.
class Beginnings : public ui::test::WindowTest {
protected:
    // window_ is declared before editor_, so it exists when the reference is taken from it. In the
    // body, customer and company must be stored before issue() chooses them, and the second
    // set_company() must come last, or the three documents would be issued under "present" too.
    Beginnings() : window_(tabs()), editor_(*window_.neighbour<DocumentEditor>())
    {
        // These 30 days give the "+30" of the table. The issued documents have 14, from 2026-01-07
        // to 2026-01-21, so the two sources can be told apart.
        store().set_settings({{"use_default_payment", "1"}, {"use_default_intro", "1"}, {"due_days", "30"}});
        parties::Customers(store()).upsert_customer({.customer_number = "K1", .name = "Meier"});
        set_company("former", false);
        for (const auto& [type, number] :
            {std::pair("OFFER", "AN-7"), std::pair("OC", "AB-7"), std::pair("INVOICE", "RE-7")})
            issue(type, number);
        set_company("present", true);
    }

    database::SQLiteStore& store() { return *window_.repositories().repo(); }
    sales::SalesRepository& documents() { return *window_.repositories().sales_repo(); }

    // Uses the same word as IBAN and as content of the logo file, by which defaults() recognises
    // the state that each comes from. The name is the same for both states because begin() chooses
    // the company by it.
    void set_company(const std::string& state, bool is_small)
    {
        const auto logo = data_.scratch() / (state + ".png");
        orvedo::test::write_text(logo, state);
        parties::Companies(store()).upsert_company(
            {.name = "Nord GmbH", .iban = state, .logo_path = from_path(logo), .small_business = is_small});
        // The store was changed directly and not through the window, so the tabs get a rebind
        // before anything is chosen in them again.
        for (auto* tab : window_.neighbours<RuntimeRepoConsumer>())
            tab->on_runtime_repo_rebind();
    }

    // Looks for the entry in the data of the list first and in its visible texts after that, so
    // callers can pass a code or a name.
    void choose(const char* list, const QString& entry)
    {
        auto* box = child<QComboBox>(editor_, list);
        const int place = box->findData(entry);
        box->setCurrentIndex(place < 0 ? box->findText(entry) : place);
        // Qt emits activated() for a choice of the user but not for setCurrentIndex(), so it is
        // emitted here as if he had chosen.
        emit box->activated(box->currentIndex());
    }

    void type(const char* name, const std::string& text)
    {
        auto* field = child<QLineEdit>(editor_, name);
        field->setText(to_qt(text));
        // setText() alone does not emit this signal, which Qt keeps for the end of typing.
        emit field->editingFinished();
    }

    void begin(const char* type)
    {
        window_.new_invoice(type, false);
        choose("company", "Nord GmbH");
        choose("customer", "Meier");
    }

    // In English, and with a sentence of the user on the payment.
    void issue(const char* type, const char* number)
    {
        begin(type);
        window_.set_pdf_language("en");
        // All dates are fixed and past, so day() leaves them as they are: a date carried over from
        // here would appear as "2026-01-07" and not as "today".
        editor_.document().change_form([&](sales::EditorForm& form) {
            form.doc_number = number;
            form.doc_date = "2026-01-07";
            form.due_date = form.valid_until = "2026-01-21";
            form.service_date = "2026-01-05";
            form.text_payment = "Own";
        });
        // A failure ends only this method; the constructor goes on with the next type.
        ASSERT_TRUE(editor_.save());
        // The preset has to be collected while the invoice is still in the editor. It is what the
        // "preset" row loads later, with the language and the "Own" of this form.
        if (std::string_view(type) == "INVOICE")
            sales::PresetFolder(get_preset_dir(PresetKind::invoice))
                .write("Preset",
                    sales::collect_preset_data(editor_.document().form(), editor_.document().parties()));
        // The editor has saved the document; its status is then set on the stored copy, and saved
        // with the type and snapshot id of that copy.
        auto document = *documents().load_document(type, number);
        sales::set_status(document, "FINAL");
        documents().save_document_snapshot(document, {type, text_at(document, "meta.snapshot_id")});
        editor_.drop_document();
    }

    void follow(const char* type, const char* number, const char* target)
    {
        EXPECT_TRUE(DocumentEditorIntegration(window_).create_from_template_with_status_validation(
            type, number, target));
    }

    void copy(const char* type, const char* number)
    {
        EXPECT_TRUE(open_as_template(window_, type, number, &window_));
    }

    // The order is that of a user: copy, choose the variant, then name the invoice. Naming it
    // matters for the result, since these rows expect its service day and "VAT", while the plain
    // copy has no service day and "none".
    void correct(const char* variant)
    {
        copy("INVOICE", "RE-7");
        choose("invoice_variant", variant);
        type("preceding_number", "RE-7");
    }

    // The series is due today, so that a draft can be drawn at once. The draft is then opened in
    // the window, because defaults() reads only what the editor holds.
    void draw_from_series(const char* type, const char* number)
    {
        const auto series = sales::Series(store()).upsert_series_template(
            {{"source_doc_type", type}, {"source_doc_id", number}, {"next_due_date", to_iso(today())}});
        const auto draft = sales::draft_from_series(documents(), store(), series);
        EXPECT_TRUE(draft.created()) << draft.message;
        EXPECT_TRUE(window_.open_document(to_qt(draft.doc_type), to_qt(draft.doc_id)));
    }

    // Counts from today, so that the expected rows hold on whatever day the test runs.
    static std::string day(const std::string& date)
    {
        const auto typed = parse_date(date);
        // Text that is no date and days before today come back unchanged, so no negative count can
        // appear.
        if (!typed || *typed < today())
            return date;
        const auto days = (std::chrono::sys_days(*typed) - std::chrono::sys_days(today())).count();
        return days == 0 ? "today" : fmt::format("+{}", days);
    }

    // "We correct", without the salutation.
    static std::string first_words(const std::string& text)
    {
        // Without a line break rfind() gives npos, and npos + 1 is 0, so the whole text counts as
        // the paragraph.
        const auto paragraph = text.substr(text.rfind('\n') + 1);
        size_t end = 0;
        // Finds the end of the second word. In "We correct the invoice" the spaces are at 2 and
        // 10, so 10 characters remain: "We correct". For "Own" the first search gives npos, the
        // loop stops, and the whole paragraph is returned.
        for (int word = 0; word < 2 && end != paragraph.npos; ++word)
            end = paragraph.find(' ', end + 1);
        return paragraph.substr(0, end);
    }

    // Takes some cells from the form and others from the snapshot built from it, so language, logo
    // and tax are those the document would really be issued with.
    Defaults defaults()
    {
        QApplication::processEvents(); // the texts follow the kind of invoice
        const auto build = editor_.document().build_document();
        EXPECT_EQ(build.error, "");
        const auto& form = editor_.document().form();
        const auto& until = form.current_doc_type == "OFFER" ? form.valid_until : form.due_date;
        // The content of the logo file is the name of a company state, written by set_company().
        const auto logo = orvedo::test::read_text(to_path(text_at(build.snapshot, "paths.logo")));
        // Without the check for an empty number, an empty number and an empty proposal would count
        // as "proposed".
        const bool is_proposed = !form.doc_number.empty() && form.doc_number == form.proposed_number;
        return {
            .date = day(form.doc_date),
            .until = form.current_doc_type == "OC" ? "" : day(until),
            .service = day(form.service_date),
            .terms = form.payment_terms_text,
            .texts = fmt::format("{} | {} | {}", first_words(form.text_intro), first_words(form.text_payment),
                first_words(form.text_footer)),
            .language = text_at(build.snapshot, "settings.pdf_lang"),
            .company = form.iban == logo ? logo : form.iban + " with logo " + logo,
            .tax = flag_at(build.snapshot, "seller.small_business") ? "none" : "VAT",
            .number = is_proposed ? "proposed" : form.doc_number,
        };
    }

    App window_;
    DocumentEditor& editor_;
};

}

TEST_F(Beginnings, EachWayHasItsDefaults)
{
    const std::string net = "Zahlbar innerhalb von 30 Tagen ohne Abzug.";
    // A document made from one of another type gets the usual payment text again, while a copy
    // keeps the user's "Own".
    const auto own = "Thank you | Own | Thank you", usual = "Thank you | Please transfer | Thank you";
    // Ten days ahead, so with 30 days to pay the rows dated later expect "+10" and "+40": the
    // second date has to move with the first.
    const auto later = to_iso(add_days(today(), 10));
    struct {
        const char* way;
        std::function<void()> begin;
        Defaults defaults;
    } ways[] = {
        // date, until, service, terms, texts, language, company, tax, number
        // clang-format off
        {"new", [&] { begin("INVOICE"); },
            {"today", "+30", "today", "", "vielen Dank | Bitte überweisen | Vielen Dank", "de", "present", "none", ""}},
        {"new, dated later", [&] { begin("INVOICE"); type("doc_date", later); },
            {"+10", "+40", "today", "", "vielen Dank | Bitte überweisen | Vielen Dank", "de", "present", "none", ""}},
        {"new, with another term", [&] { begin("INVOICE"); type("terms_payment_days", "7"); },
            {"today", "+7", "today", "", "vielen Dank | Bitte überweisen | Vielen Dank", "de", "present", "none", ""}},
        {"from an offer", [&] { follow("OFFER", "AN-7", "INVOICE"); },
            {"today", "+30", "", net, usual, "en", "present", "none", "proposed"}},
        {"from an order", [&] { follow("OC", "AB-7", "INVOICE"); },
            {"today", "+30", "", net, usual, "en", "present", "none", "proposed"}},
        {"from an order, dated later", [&] { follow("OC", "AB-7", "INVOICE"); type("doc_date", later); },
            {"+10", "+40", "", net, usual, "en", "present", "none", "proposed"}},
        {"copy", [&] { copy("INVOICE", "RE-7"); },
            {"today", "+30", "", "", own, "en", "present", "none", "proposed"}},
        {"preset", [&] { begin("INVOICE"); load_preset(editor_.document(), "Preset"); },
            {"today", "+30", "today", "", own, "en", "present", "none", ""}},
        {"series", [&] { draw_from_series("INVOICE", "RE-7"); }, // with as many days to pay as the invoice
            {"today", "+14", "", "", own, "en", "present", "none", "RE-7-01"}},
        // These have day and tax of the service from the invoice that they name.
        {"credit note", [&] { correct("CREDIT_NOTE"); },
            {"today", "+30", "2026-01-05", "", "For invoice |  | ", "en", "present", "VAT", "proposed"}},
        {"correction", [&] { correct("CORRECTION_INVOICE"); },
            {"today", "+30", "2026-01-05", "", "We correct | Own | Thank you", "en", "present", "VAT", "proposed"}},
        {"cancellation", [&] { correct("CANCELLATION_INVOICE"); },
            {"today", "+30", "2026-01-05", "", "We hereby | Own | ", "en", "present", "VAT", "proposed"}},

        {"offer: new", [&] { begin("OFFER"); },
            {"today", "+30", "today", "", "vielen Dank | Dieses Angebot | Wir freuen", "de", "present", "none", ""}},
        {"offer: copy", [&] { copy("OFFER", "AN-7"); },
            {"today", "+30", "", "", "Thank you | Own | We look", "en", "present", "none", "proposed"}},
        {"offer: series", [&] { draw_from_series("OFFER", "AN-7"); },
            {"today", "+14", "", "", "Thank you | Own | We look", "en", "present", "none", "AN-7-01"}},

        {"order: new", [&] { begin("OC"); },
            {"today", "", "today", "", "vielen Dank | Bitte prüfen | Vielen Dank", "de", "present", "none", ""}},
        {"order: from an offer", [&] { follow("OFFER", "AN-7", "OC"); },
            {"today", "", "", "", "Thank you | Please check | Thank you", "en", "present", "none", "proposed"}},
        {"order: copy", [&] { copy("OC", "AB-7"); },
            {"today", "", "", "", own, "en", "present", "none", "proposed"}},
        // clang-format on
    };
    // Here begin is the lambda of the row and hides the fixture's method of that name, which the
    // lambdas themselves call.
    for (const auto& [way, begin, right] : ways) {
        ui::test::accept_messages(begin);
        EXPECT_EQ(defaults(), right) << way;
        // Without this the next way would start with the previous document still in the editor.
        editor_.drop_document();
    }
}
