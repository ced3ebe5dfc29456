/*
 * Checks that invoices written for each profile satisfy both the XML schema and the official
 * rules, and that validation of finished files names the right profile, rule and error. The
 * official package is installed once into static members that the tests share, and SetUp skips
 * them when it is absent. The writing tests go from form to snapshot to mapped invoice to XML,
 * then give the files of a profile to the rule check together. Tests that run those rules also
 * need Java and Saxon and skip without them.
 */
#include "einvoice/zugferd/profiles.h"

#include "einvoice/mapping/document_mapping.h"
#include "einvoice/zugferd/profile_rules.h"
#include "einvoice/zugferd/saxon.h"
#include "foundation/files/archive.h"
#include "foundation/files/xml_schema.h"
#include "foundation/text.h"
#include "support/invoice_kinds.h"
#include "support/official_pack.h"
#include "support/official_rules.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

// The official package, installed once for all tests.
class ProfilesTest : public testing::Test {
protected:
    // Runs once before the first test of the suite. Resetting data_ when the installation yields
    // nothing makes the pointer double as the sign that the package is there.
    static void SetUpTestSuite()
    {
        data_ = std::make_unique<test::TemporaryAppData>();
        if (auto pack = test::install_official_pack(data_->scratch()))
            pack_ = std::move(*pack);
        else
            data_.reset();
    }
    static void TearDownTestSuite()
    {
        // The folder has to be removed before the reset, because the path comes from the object
        // being released.
        if (data_)
            remove_tree(data_->root());
        data_.reset();
    }

    void SetUp() override
    {
        // A skip in SetUp keeps the test body from running, so the bodies can use data_ without
        // testing it.
        if (!data_)
            GTEST_SKIP() << "The official package is absent";
    }

    // Static because each test gets a fixture object of its own, and an ordinary member would not
    // outlast the test.
    static inline std::unique_ptr<test::TemporaryAppData> data_;
    static inline PackInfo pack_;
};

}

TEST_F(ProfilesTest, EveryKindOfInvoiceIsAcceptedInEveryProfile)
{
    if (!test::OfficialRules::can_run())
        GTEST_SKIP() << "Java or Saxon is absent";
    for (const auto* name : {"MINIMUM", "BASIC WL", "BASIC", "EN16931", "EXTENDED"}) {
        const auto profile = select_profile(pack_, name);
        ASSERT_TRUE(profile) << name;
        std::vector<fs::path> files;
        for (const auto& kind : test::invoice_kinds()) {
            auto invoice = map_document(test::snapshot_of(kind));
            // Supplies payment terms to those kinds that have none and keeps the terms of the
            // others.
            invoice.payment_terms = text_or(invoice.payment_terms, "Zahlbar in 14 Tagen");
            const auto findings = check_for_profile(invoice, *profile);
            // A refusal is accepted just for profiles that are not meant for customers. In the
            // others an error falls through to the loop below and fails the test with its text.
            if (has_errors(findings) && !profile->is_for_customers())
                continue; // corrections and sellers without number have no place there
            for (const auto& finding : findings)
                EXPECT_TRUE(finding.severity != Severity::error) << kind.name << "\n" << to_text(finding);
            // Profile and kind together make the name unique, and a failure message that prints it
            // tells which combination broke.
            files.push_back(data_->scratch() / (profile->name + " " + kind.name + ".xml"));
            const auto xml = write_profile_xml(invoice, *profile);
            // The schema is checked file by file; the official rules follow after the loop, in one
            // call for the profile.
            for (const auto& finding : XmlSchema::load(profile->schema)->check(parse_xml(xml)))
                ADD_FAILURE() << files.back().filename() << "\n" << finding.message;
            test::write_text(files.back(), xml);
        }
        for (const auto& [file, errors] : test::OfficialRules({profile->rules}).errors(files))
            ADD_FAILURE() << file.filename() << "\n" << testing::PrintToString(errors);
    }
}

TEST(ProfileCheck, AsksForTheTownOfADelivery)
{
    auto form = test::simple_invoice();
    // A street without a town makes the delivery address incomplete. BT-77 is the term for the
    // town in EN 16931, so the finding must point there. No installed pack is needed, since the
    // profile is put together by hand.
    form.del_street = "Feldweg";
    const auto invoice = map_document(test::snapshot_of(form, test::two_parties()));
    EXPECT_THAT(check_for_profile(invoice, {.name = USUAL_PROFILE, .terms = Profile::en16931}),
        testing::Contains(testing::Field(&Finding::term, "BT-77")));
}

TEST_F(ProfilesTest, XRechnungIsOfferedWithAndWithoutAPack)
{
    EXPECT_THAT(list_profile_options(pack_),
        testing::UnorderedElementsAre("MINIMUM", "BASIC WL", "BASIC", "EN16931", "EXTENDED", "XRECHNUNG"));
    // An empty PackInfo offers no profiles of its own, which leaves the one that does not come
    // from the pack.
    EXPECT_THAT(list_profile_options({}), testing::ElementsAre("XRECHNUNG"));
}

TEST_F(ProfilesTest, AnyMixtureOfPositionsIsAccepted)
{
    if (!test::OfficialRules::can_run())
        GTEST_SKIP() << "Java or Saxon is absent";
    const auto parties = test::two_parties();
    const auto profile = select_profile(pack_, USUAL_PROFILE).value();
    // The parties and the profile stay the same for the 20 invoices, so what varies is what the
    // generator puts into the form.
    test::RandomInvoices random;
    std::vector<fs::path> files;
    for (int i = 0; i < 20; ++i) {
        files.push_back(data_->scratch() / (std::to_string(i) + ".xml"));
        test::write_text(files.back(),
            write_profile_xml(map_document(test::snapshot_of(random.next(), parties)), profile));
    }
    EXPECT_THAT(test::OfficialRules({profile.rules}).errors(files), testing::IsEmpty());
}

TEST_F(ProfilesTest, TheRulesOfTheProfileJudgeAFile)
{
    if (!saxon_problem().empty())
        GTEST_SKIP() << saxon_problem();
    // A broken rule gives both a finding and an error code, while a schema error is expected as a
    // finding without a code. The last file belongs to no profile of the pack, so neither a
    // profile nor a rule can be named.
    struct Case {
        const char* file;
        const char* profile; // by whose rules
        const char* error_code;
        const char* rule; // that is broken
        const char* reported = ""; // in the summary
    } cases[] = {
        {"EN16931_Einfach.xml", "EN16931", "", ""},
        {"EN16931_Einfach-wrong-due-amount.xml", "EN16931", "schematron_failed_asserts", "BR-CO-16"},
        {"BASIC_Einfach-as-MINIMUM.xml", "MINIMUM", "", "XSD-ERROR",
            "domain=\"SCHEMASV\" type=\"SCHEMAV_ELEMENT_CONTENT\""},
        {"XRECHNUNG_Einfach.xml", "", "guideline_id_not_found", ""},
    };
    for (const auto& [file, profile, error_code, rule, reported] : cases) {
        SCOPED_TRACE(file);
        const auto result = validate_zugferd(test::standards_data(std::string("einvoices/factur-x/") + file),
            {.reports_root = data_->scratch()});
        EXPECT_EQ(result.profile, profile);
        EXPECT_EQ(result.error_code, error_code);
        // The message and the flag must agree: a message is there exactly when the file was not
        // accepted.
        EXPECT_EQ(result.ok, result.message.empty());
        if (*rule) {
            EXPECT_THAT(result.findings, testing::Contains(testing::Field(&Finding::rule, rule)));
        }
        // The summary on disk must carry the same status as the returned result, so the two cannot
        // drift apart.
        EXPECT_THAT(test::read_text(result.summary_xml_path),
            testing::AllOf(testing::HasSubstr("status=\"" + result.status()), testing::HasSubstr(reported)));
    }
}

TEST_F(ProfilesTest, ForeignXmlReachesNoStyleSheet)
{
    const auto file = data_->scratch() / "hostile.xml";
    test::write_text(file, "<!DOCTYPE a [<!ENTITY b SYSTEM 'file:///etc/passwd'>]><a>&b;</a>");
    // The profile is named in advance, so the refusal cannot come from failing to find one. The
    // document type must end the run at parsing, and the empty report path shows that no style
    // sheet got to run.
    const auto result = validate_zugferd(file, {.profile_name = "EN16931"});
    EXPECT_EQ(result.error_code, "xml_syntax_error");
    EXPECT_TRUE(result.svrl_path.empty());
}

}
