/*
 * Compares the code lists with the codes that the official validation stylesheet accepts, and
 * checks which specifications are on offer and what help a form field gets. The fixture provides a
 * temporary data folder and a bundle store; its tests install a bundle or write one by hand below
 * the store's root. The field help tests need neither.
 */
#include "einvoice/model/code_lists.h"

#include "einvoice/bundles/bundle_files.h"
#include "einvoice/bundles/store.h"
#include "einvoice/checks/field_help.h"
#include "einvoice/model/einvoice.h"
#include "einvoice/model/terms.h"
#include "foundation/files/archive.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/text.h"
#include "support/app_data.h"

#include <gtest/gtest.h>
#include <set>

namespace orvedo::einvoice {
namespace {

// The order of the members matters: app_data is made first and destroyed last, so the folder is
// set up before the store is built.
class CodeListTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
    BundleService store;

    // Runs before the members are destroyed, while app_data can still name its root.
    ~CodeListTest() override { remove_tree(app_data.root()); }
};

// The codes that a rule such as BR-CL-14 compares with.
std::set<std::string> codes_of_rule(const std::string& rules, const std::string& rule)
{
    const auto end = rules.find("id=\"" + rule + "\"");
    // The condition stands before the rule's id in the stylesheet, hence the search backwards to
    // the nearest xsl:if.
    const auto start = rules.rfind("<xsl:if test=", end);
    // An unknown rule gives an empty set, which the caller notices by its size.
    const auto test = end == std::string::npos ? "" : rules.substr(start, end - start);
    std::set<std::string> codes;
    for (const auto& quoted : split(test, "'"))
        if (quoted.starts_with(' ') && quoted.ends_with(' '))
            for (const auto& code : split(quoted, " "))
                codes.insert(code);
    return codes;
}

TEST_F(CodeListTest, OfferOnlyWhatTheOfficialRulesAccept)
{
    const auto zip = test::standards_data("xrechnung-3.0.2-bundle-2026-01-31.zip");
    if (zip.empty())
        GTEST_SKIP() << "official bundle not found";
    const auto bundle = store.install_bundle(zip);
    ASSERT_TRUE(bundle.success) << bundle.message;
    const auto sheet
        = BundleFiles(store.bundles_root() / bundle.bundle_id).find("EN16931-UBL-validation.xsl");
    ASSERT_TRUE(sheet);
    const auto rules = test::read_text(*sheet);
    const std::pair<CodeList, const char*> cases[] = {
        {CodeList::invoice_types, "BR-CL-01"},
        {CodeList::currencies, "BR-CL-04"},
        {CodeList::countries, "BR-CL-14"},
        {CodeList::vat_categories, "BR-CL-17"},
        {CodeList::payment_means, "BR-CL-16"},
        {CodeList::units, "BR-CL-23"},
        {CodeList::address_schemes, "BR-CL-25"},
        {CodeList::item_classes, "BR-CL-13"},
        {CodeList::allowance_reasons, "BR-CL-19"},
        {CodeList::charge_reasons, "BR-CL-20"},
    };
    for (const auto& [list, rule] : cases) {
        const auto accepted = codes_of_rule(rules, rule);
        // Too few codes point to a rule that was not found or not understood, rather than to a
        // wrong list.
        EXPECT_GT(accepted.size(), 5u) << rule;
        // Checked in one direction: a list may offer fewer codes than the rule accepts, but none
        // beyond them.
        for (const auto& [code, name] : get_codelist(list)) {
            EXPECT_TRUE(accepted.contains(code)) << rule << " refuses " << code << " " << name;
            EXPECT_FALSE(name.empty() || name == code) << code;
        }
    }
    EXPECT_EQ(get_code_name(CodeList::countries, "AT"), "Österreich");
    // A code without a name is returned as it is.
    EXPECT_EQ(get_code_name(CodeList::units, "???"), "???");
}

TEST_F(CodeListTest, SpecificationsAreThoseOfTheActiveBundlesScenarios)
{
    const auto labels = [] {
        std::vector<std::string> labels;
        for (const auto& specification : get_specifications())
            labels.push_back(specification.label);
        return join(labels, ", ");
    };
    EXPECT_EQ(labels(), "EN16931 (Baseline), XRechnung 3.0 (Standard), XRechnung 3.0 Extension");
    // An unknown label falls back to the standard specification.
    EXPECT_EQ(get_customization_id_from_label("unbekannt"), XRECHNUNG_SPECIFICATION);

    // Two details are on purpose: the blanks inside the first predicate must not hinder the match,
    // and the credit note's scenario must add no entry.
    test::write_text(store.bundles_root() / "b/validator/scenarios.xml",
        R"(<scenarios xmlns="http://www.xoev.de/de/validator/framework/1/scenarios">)"
        R"(<scenario><match>/invoice:Invoice/cbc:CustomizationID[ . = 'urn:xrechnung_2.3' ]</match></scenario>)"
        R"(<scenario><match>/cn:CreditNote/cbc:CustomizationID[. = 'urn:xrechnung_9.9']</match></scenario>)"
        R"(</scenarios>)");
    // The bundle counts once it is named as the current one. The next call must follow the change,
    // so the earlier labels may not be kept.
    write_current_bundle_id(store.bundles_root(), "b");
    EXPECT_EQ(labels(), "EN16931 (Baseline), XRechnung 2.3 (Standard)");
    EXPECT_EQ(get_customization_id_from_label("XRechnung 2.3 (Standard)"), "urn:xrechnung_2.3");
}

TEST(FieldHelp, KnowsAFieldByLabelOrTerm)
{
    // The number in brackets finds the help even if the label is unknown, and one entry may serve
    // two terms, as with BT-84 and BT-91. An unknown number gives an empty text.
    const std::pair<const char*, const char*> cases[] = {
        {"Rechnungsnummer", "BT-1: Eindeutige Rechnungsnummer"},
        {"PLZ (BT-38)", "BT-38: Postleitzahl"},
        {"IBAN (BT-91)", "BT-84 / BT-91: IBAN für Überweisung (BT-84) oder Lastschrift (BT-91)"},
        {"Anhang (BT-125)", "BT-125: Dateiname des Anhangs"},
        {"Farbe (BT-999)", ""},
    };
    for (const auto& [label, text] : cases)
        EXPECT_EQ(get_tooltip_text(label), text);
    // The bracketed number is cut from the label unless nothing else would remain, and so is what
    // follows a dash. BT-109 is described by its name in the table of terms.
    EXPECT_EQ(
        build_tooltip_overview({"Kontakt Telefon (BT-42)", "(BT-1)", "Netto gesamt (BT-109)", "Farbe – rot"}),
        "Kontakt Telefon: BT-42 - Telefonnummer\n(BT-1): BT-1 - Eindeutige Rechnungsnummer\n"
        "Netto gesamt: BT-109 - "
            + term_name("BT-109") + "\nFarbe: (kein Tooltip)");
}

}
}
