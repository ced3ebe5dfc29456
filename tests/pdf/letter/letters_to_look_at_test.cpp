/*
 * Prints a wide range of letters as PDF files for a person to look through. It is skipped unless a
 * folder is named in the environment, and what it checks is that each chosen file could be
 * rendered, not how it looks. The helpers take a Sample by value and hand back the changed copy,
 * so they can be nested freely. letters() pairs these samples with file names, and the test
 * prepares and prints them in turn. The reminders come last, from a dunning context that is handed
 * to the renderer directly.
 */
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "pdf/letter/render_snapshot.h"
#include "pdf/letter/sample_letters.h"
#include "pdf/render/html_renderer.h"
#include "platform/identity.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

namespace orvedo::pdf {

namespace {

// Written into the temporary assets by the test, since the sample with a logo names the file by
// its path.
constexpr const char* LOGO
    = R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 260 72"><circle cx="36" cy="36" r="30" fill="#14344A"/>)"
      R"(<text x="80" y="46" font-size="28" fill="#14344A">Hollerbusch</text></svg>)";
constexpr const char* PARAGRAPH
    = "Demontage der vorhandenen Anlage samt Unterkonstruktion, sortenreine Trennung und Abfuhr zum "
      "Wertstoffhof, Verschließen aller Durchführungen mit mineralischem Brandschutzmörtel.";

// One heading line and then count paragraphs, each on a line of its own, without a line break at
// the end. So 12 gives 13 lines and 0 just the heading.
std::string lines_of_text(int count)
{
    std::string text = "Sanierung der Lüftungsanlage im Erdgeschoss";
    for (int i = 0; i < count; ++i)
        text += std::string("\n") + PARAGRAPH;
    return text;
}

// Lets a sample be altered in the middle of an expression, as in the list of letters. The change
// works on the copy taken here and is called once; what it returns is ignored.
template <class Change>
Sample with(Sample sample, Change change)
{
    change(sample);
    return sample;
}

// Switches the form's language and leaves the typed texts as they are, which is how German texts
// get into an English letter.
Sample in_english(Sample sample)
{
    sample.form.language = "en";
    return sample;
}

Sample of_type(const char* type, const char* language)
{
    return with(print_shop(), [&](Sample& s) {
        // The type has to be set before the default texts are loaded, as the form is where that
        // call can find it. The replace mode is there because the sample already has texts of its
        // own as an invoice.
        s.form.current_doc_type = type;
        s.form.valid_until = "2026-05-15";
        s.form.source_offer = "AN-2026-0031";
        sales::load_default_texts(s.form, DocTexts(language), sales::Texts::replace);
    });
}

Sample taxed(const char* category, const char* country)
{
    // Starts from the reverse charge sample because that one can be made for a given country. The
    // category is overwritten on every row, so none of the old ones remains.
    return with(reverse_charge(country, "de"), [&](Sample& s) {
        for (auto& row : s.form.positions)
            row.vat_category = category;
    });
}

// Stretches both sides of the letter at once, the sender's name, street and town and the name of
// the recipient.
Sample long_names(Sample sample)
{
    auto& company = sample.parties.company;
    company.name = "Donaudampfschifffahrtsgesellschaft Passau-Regensburg mbH & Co. Kommanditgesellschaft";
    company.street = "Bürgermeister-Dr.-Alfred-Schwarzenberger-Straße";
    company.city = "Neustadt an der Waldnaab";
    sample.parties.buyer.name
        = "Arbeitsgemeinschaft für Binnenschifffahrtsversicherungswesen und Hochwasserschutz e. V.";
    return sample;
}

// The register and those who lead the company, as the law wants them on its letters.
Sample long_register(Sample sample)
{
    // Emptied so that the register details stand in one field, the long text below.
    sample.parties.company.hr_no.clear();
    sample.parties.company.commercial_register
        = "Amtsgericht Kiel, HRA 1234, persönlich haftende Gesellschafterin: Wiesner Verwaltungs-GmbH, "
          "Amtsgericht Kiel, HRB 12345, Geschäftsführer: Jan Wiesner, Dr. Petra Wiesner-Hansen";
    return sample;
}

Sample address_in_capitals(Sample sample)
{
    auto& buyer = sample.parties.buyer;
    // The line break makes two lines of the name. With department, contact, addition and street
    // that is six lines before the town, in capitals, which are wider than small letters.
    buyer.name = "WOHNUNGSBAUGESELLSCHAFT HAMBURG-WANDSBEK\nMBH & CO. KOMMANDITGESELLSCHAFT";
    buyer.department = "ABTEILUNG GEBÄUDEBEWIRTSCHAFTUNG WEST";
    buyer.contact_name = "HERRN MAXIMILIAN HOHENSTEINER-WIESNER";
    buyer.address_addition = "GEBÄUDE 12, AUFGANG C, OBERGESCHOSS 2";
    buyer.street = "BÜRGERMEISTER-MÖNCKEBERG-PROMENADE";
    return sample;
}

Sample large_figures(const char* currency)
{
    return with(print_shop(), [&](Sample& s) {
        s.form.currency = currency;
        // Replaces the positions of the sample. The first line comes to 14.969.135,67 and has a
        // quantity with three decimals, the second to 9.850.000,00, so quantity, price and amount
        // all need room.
        s.form.positions = {position("Druckmaschine mit acht Werken", 12.125, "Stk.", 1234567.89, 19),
            position("Wartung", 100000, "Stunden", 98.5, 7)};
    });
}

Sample themed(Json values)
{
    return with(final_invoice(), [&](Sample& s) {
        // The theme has to be Custom along with the values, which are meant for that theme.
        s.theme = "Custom";
        // Moving out of the parameter is allowed here because the change runs only once.
        s.theme_values = std::move(values);
    });
}

Sample many_positions(int count)
{
    return with(print_shop(), [&](Sample& s) {
        // Counts from 4 for the positions that the sample brings along, so 200 adds 196 rows. A
        // count of 4 or less adds nothing and removes nothing. Each added description has two
        // lines, which fills pages faster.
        for (int i = 4; i < count; ++i)
            s.form.positions.push_back(
                position("Leitungsschutzschalter B 16 A\neinpolig", 2, "Stk.", 5.25, 19));
    });
}

Sample paid_by(const char* means)
{
    return with(print_shop(), [&](Sample& s) {
        s.form.payment_method = means;
        // The details of the mandate are filled in for any means, so the card letter also shows
        // whether they stay out where no debit takes place.
        s.form.payment_debit_iban = "DE75512108001245126199";
        s.form.payment_mandate_id = "M-100";
        s.form.payment_creditor_id = "DE98ZZZ09999999999";
        s.form.payment_terms_text = "3 % Skonto bei Bankeinzug";
    });
}

// Brings together the kinds of reduction: two cash discounts in the terms, an allowance on one
// line, and an allowance and a charge on the whole invoice.
Sample with_discounts()
{
    return with(print_shop(), [](Sample& s) {
        s.form.payment_terms_text = "Zahlbar innerhalb von 30 Tagen ohne Abzug. "
                                    "#SKONTO#TAGE=7#PROZENT=3.00##SKONTO#TAGE=14#PROZENT=2.00#";
        s.form.positions[0].line_allowances
            = {{{"type", "ALLOWANCE"}, {"reason", "Mengenrabatt"}, {"percent", 10.0}, {"tax_rate", 7.0}}};
        // The allowance is given by percent and leaves the amount at zero, the charge does it the
        // other way round. Json::array keeps the outer list a list even with a single entry.
        s.form.allowances = Json::array({{{"reason", "Treuerabatt"}, {"percent", 3.0}, {"amount", 0.0},
            {"tax_category_code", "S"}, {"tax_rate", 19.0}, {"type", "ALLOWANCE"}}});
        s.form.charges = Json::array({{{"reason", "Versand"}, {"percent", 0.0}, {"amount", 12.5},
            {"tax_category_code", "S"}, {"tax_rate", 19.0}, {"type", "CHARGE"}}});
    });
}

Sample own_reason()
{
    return with(taxed("AE", "DE"), [](Sample& s) {
        // The second position alone gets a reason of its own; the others stay with reverse charge,
        // so the letter needs both notes.
        s.form.positions[1].vat_category = "E";
        s.form.positions[1].exempt_reason = "Steuerfrei nach § 4 Nr. 21 UStG";
    });
}

// The names become file names and are also matched by their beginning, so each has to be different
// and its number is the handle for printing it alone. The numbers need not be in order here. 45
// and a second group under 46 belong to the reminders that the test adds itself.
std::vector<std::pair<const char*, Sample>> letters()
{
    return {
        {"01-invoice", print_shop()},
        {"02-invoice-logo",
            with(print_shop(), [](Sample& s) { s.form.logo_path = "assets/logos/shop.svg"; })},
        {"03-invoice-en", with(print_shop("en"), [](Sample& s) { s.parties.buyer.country_code = "NL"; })},
        {"04-invoice-standard", with(print_shop(), [](Sample& s) { s.theme = "Standard"; })},
        {"05-german-texts-in-english", in_english(with_discounts())},
        {"06-offer", of_type("OFFER", "de")},
        {"07-offer-terms", offer()},
        {"08-offer-en", in_english(offer())},
        {"09-confirmation", of_type("OC", "de")},
        {"10-confirmation-en", of_type("OC", "en")},
        {"11-down-payment", electrician("DOWN_PAYMENT")},
        {"12-down-payment-en", in_english(electrician("DOWN_PAYMENT"))},
        {"13-final-invoice", final_invoice()},
        {"14-final-invoice-en", in_english(final_invoice())},
        {"15-correction", correcting("CORRECTION_INVOICE")},
        {"16-correction-en", in_english(correcting("CORRECTION_INVOICE"))},
        {"17-cancellation", correcting("CANCELLATION_INVOICE")},
        {"18-cancellation-en", in_english(negative_cancellation())},
        {"19-credit-note", credit_with_account()},
        {"20-credit-note-en", in_english(correcting("CREDIT_NOTE"))},
        {"21-small-business", small_business()},
        {"22-small-business-en", in_english(small_business())},
        {"23-reverse-charge", reverse_charge("DE", "de")},
        {"24-reverse-charge-en", reverse_charge("FI", "en")},
        {"25-own-reason", own_reason()},
        {"26-export", taxed("G", "CH")},
        {"27-intra-community", taxed("K", "AT")},
        {"28-discounts", with_discounts()},
        {"29-direct-debit", paid_by("59 - SEPA-Lastschrift")},
        {"30-card", paid_by("48 - Kartenzahlung")},
        {"31-long-names", long_names(print_shop())},
        {"32-long-names-standard",
            with(long_names(small_business()), [](Sample& s) { s.form.due_date.clear(); })},
        {"48-long-register", long_register(many_positions(25))},
        {"49-long-register-and-names",
            with(long_register(long_names(offer())), [](Sample& s) { s.theme = "Standard"; })},
        {"50-long-register-large-type", long_register(themed({{"font_size_footer", 9}}))},
        {"51-address-in-capitals", address_in_capitals(print_shop())},
        {"33-long-word",
            with(print_shop(),
                [](Sample& s) {
                    // A single word of 120 wide letters has no place to break. It goes into the
                    // number, the notes, the reference, a description and the contact data, where
                    // an overflow would show.
                    const std::string word(120, 'W');
                    s.form.doc_number = s.form.text_notes = s.form.po_ref = word;
                    s.form.positions[1].description = word + "\n" + word;
                    s.parties.buyer.name = s.parties.company.email = word;
                })},
        {"34-two-long-descriptions",
            with(print_shop(),
                [](Sample& s) {
                    // Two positions of 13 lines each, enough text to look at where a page ends
                    // between or within them.
                    s.form.positions = {position(lines_of_text(12).c_str(), 1, "Pauschal", 9800, 19),
                        position(lines_of_text(12).c_str(), 1, "Pauschal", 4200, 19)};
                })},
        {"35-one-endless-description",
            with(print_shop(),
                [](Sample& s) {
                    // A single row of 61 lines, which leaves no gap between rows for a page break.
                    s.form.positions = {position(lines_of_text(60).c_str(), 1, "Pauschal", 9800, 19)};
                })},
        {"36-200-positions", many_positions(200)},
        {"37-25-positions", many_positions(25)},
        {"38-euros", large_figures("EUR")},
        {"39-francs", large_figures("CHF")},
        {"40-wide-margins", themed({{"page_margin_left", 50}, {"page_margin_right", 50}})},
        {"41-large-type", themed({{"font_size_base", 14}, {"font_size_small", 12}})},
        {"42-classic",
            themed({{"font_size_base", 9}, {"font_size_small", 7}, {"font_size_h1", 14},
                {"font_size_footer", 8}, {"spacing_tiny", 2}, {"spacing_small", 4}, {"spacing_unit", 6},
                {"spacing_medium", 10}, {"spacing_large", 12}, {"page_margin_left", 14},
                {"page_margin_right", 14}, {"page_margin_top", 35}, {"page_margin_bottom", 28}})},
        {"43-paragraphs",
            with(electrician("STANDARD"),
                [](Sample& s) {
                    // Blank lines separate the five paragraphs, so the space between them can be
                    // seen.
                    s.form.text_notes = "Erster Absatz.\n\nZweiter.\n\nDritter.\n\nVierter.\n\nFünfter.";
                })},
        {"44-without-company", with(print_shop(), [](Sample& s) { s.parties.company = {}; })},
        {"46-subtotal-of-millions",
            with(many_positions(40), [](Sample& s) { s.form.positions[0].unit_price = 123456.78; })},
        {"47-correction-of-a-paid-invoice",
            with(correcting("CORRECTION_INVOICE"),
                [](Sample& s) {
                    // Payment and credit together make 4.082,14 that was settled before the
                    // correction.
                    s.form.settled_before = {{"paid", 4000}, {"credited", 82.14}};
                })},
    };
}

}

// ORVEDO_TEST_LETTERS names the folder for the finished files.
TEST(LettersToLookAt, ArePrinted)
{
    // An unset variable gives an empty path, and the skip ends the test here, before anything is
    // written.
    const auto folder = to_path(platform::environment("ORVEDO_TEST_LETTERS"));
    if (folder.empty())
        GTEST_SKIP() << "ORVEDO_TEST_LETTERS is not set";
    // Compared with the start of each name, so 46 prints every letter whose name begins with it.
    // Without the variable the prefix is empty and fits all the names.
    const auto only = platform::environment("ORVEDO_TEST_LETTER");
    // Has to come before the logo and the samples, so that the asset folder asked for below is the
    // temporary one, and has to last until the final letter is printed.
    const test::TemporaryAppData data;
    test::write_text(get_asset_roots().front() / "assets/logos/shop.svg", LOGO);
    // Expects rather than asserts, so one letter that fails does not keep the following ones from
    // being printed. The name tells which it was.
    const auto print = [&](const std::string& name, const Json& prepared) {
        if (name.starts_with(only)) {
            EXPECT_TRUE(render_pdf_from_snapshot(prepared, folder / (name + ".pdf"))) << name;
        }
    };
    for (const auto& [name, sample] : letters()) {
        const auto document = sample.document();
        print(name, prepare_for_rendering(document, text_at(document, "meta.doc_type")));
    }
    for (const auto* language : {"de", "en"})
        for (const auto* theme : {"Corporate", "Standard"}) {
            // Made anew for each language and theme, because the part payment below changes it.
            // Two languages, two themes and two states give eight files.
            auto reminder = test::sample_dunning_context();
            reminder["settings"] = {{"pdf_lang", language}, {"pdf_theme", theme}};
            print(std::string("45-reminder-") + language + "-" + theme, reminder);
            // The figures belong together and must be changed together: 4.782,14 plus the bank fee
            // of 3,50 less 1.996,81 leaves 2.788,83 open, and interest of 33,64 and the fee of
            // 5,00 bring it to 2.827,47.
            reminder["dunning"].update({{"open_amount", 2788.83}, {"paid_amount", 1996.81},
                {"bank_fee_amount", 3.5}, {"total_due", 2827.47}});
            print(std::string("46-reminder-part-paid-") + language + "-" + theme, reminder);
        }
}

}
