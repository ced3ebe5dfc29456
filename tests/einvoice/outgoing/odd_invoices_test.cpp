/*
 * Writes many generated invoices as e-invoices and lets the official validation rules judge the
 * files. The fixture takes a list of drafts and a callback that says which of them are refused for
 * a format; the rest must pass without an error. The first test skips the odd invoices that the
 * program's own check rejects, so it shows whether that check is strict enough. The second takes
 * ordinary invoices that could be issued and expects neither side to object.
 */
#include "einvoice/mapping/document_mapping.h"
#include "einvoice/outgoing/before_issuing.h"
#include "einvoice/outgoing/output_run.h"
#include "einvoice/xrechnung/generator.h"
#include "einvoice/zugferd/profiles.h"
#include "sales/rules/final_check.h"
#include "sales/store/sales_repository.h"
#include "support/odd_invoices.h"
#include "support/official_bundle.h"
#include "support/official_pack.h"
#include "support/official_rules.h"
#include "support/ordinary_invoices.h"

#include <gmock/gmock.h>
#include <map>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

fs::path below_bundle(const std::string& name)
{
    // The suffix is compared with the whole path, and the first match wins.
    for (const auto& entry : fs::recursive_directory_iterator(XRechnungGenerator().bundle_root()))
        if (entry.path().string().ends_with(name))
            return entry.path();
    throw std::runtime_error(name + " is missing");
}

// The rules that judge the files of a format.
test::OfficialRules rules_of(const OutputFormat& format, const PackInfo& pack)
{
    // A ZUGFeRD file is judged by the rules of its profile, while an XRechnung needs the EN 16931
    // rules and the XRechnung rules for its syntax, along with the scenarios.
    if (format.kind != OutputKind::xrechnung)
        return test::OfficialRules({select_profile(pack, format.profile)->rules});
    const std::string syntax = to_text(format.syntax);
    return {{below_bundle("EN16931-" + syntax + "-validation.xsl"),
                below_bundle("XRechnung-" + syntax + "-validation.xsl")},
        below_bundle("scenarios.xml")};
}

std::string write(const EInvoice& invoice, const OutputFormat& format, const PackInfo& pack)
{
    if (format.kind != OutputKind::xrechnung)
        return write_profile_xml(invoice, select_profile(pack, format.profile).value());
    const auto generated = XRechnungGenerator().generate(invoice, format.syntax);
    // A failed generation becomes an empty text, which the caller reports together with the
    // draft's story.
    return generated.ok() ? generated.xml : "";
}

struct Draft {
    Json snapshot;
    std::string story; // for messages
};

// Writes each draft in every format that it can leave in, and has the official rules judge it.
class OfficialVerdict : public testing::Test {
protected:
    // A skip raised in SetUp keeps the test body from running, so pack_ holds a value wherever it
    // is dereferenced.
    void SetUp() override
    {
        pack_ = test::install_official_pack(data_.scratch());
        if (!pack_ || !test::OfficialRules::can_run() || !test::install_official_bundle())
            GTEST_SKIP() << "Java, Saxon or the standards data is absent";
        test::write_text(plan_, "%PDF-1.7");
    }

    void expect_accepted(const std::vector<Draft>& drafts,
        const std::function<bool(const Json&, const OutputFormat&)>& is_refused)
    {
        for (auto format : {OutputFormat{.syntax = Syntax::UBL}, OutputFormat{.syntax = Syntax::CII},
                 OutputFormat{.kind = OutputKind::zugferd_xml, .profile = USUAL_PROFILE}}) {
            std::map<fs::path, std::string> stories;
            std::vector<fs::path> files;
            for (const auto& [snapshot, story] : drafts) {
                // A draft can lead to a syntax other than the requested one. The rules of this
                // round would not suit its file, so it is left out.
                const bool is_other_syntax = format.kind == OutputKind::xrechnung
                    && effective_syntax(snapshot, format) != format.syntax;
                if (is_other_syntax || is_refused(snapshot, format))
                    continue;
                // Whatever attachment is asked for, the callback hands out plan_, which SetUp has
                // written.
                const auto xml
                    = write(map_document(snapshot, [&](const Json&) { return plan_; }), format, *pack_);
                EXPECT_NE(xml, "") << story;
                // The names start at 0.xml again for the next format and overwrite these files, so
                // they must be judged within this round.
                files.push_back(data_.scratch() / (std::to_string(files.size()) + ".xml"));
                stories[files.back()] = story;
                test::write_text(files.back(), xml);
            }
            // Without this bound, a check that refuses everything would pass, since no file would
            // be left to judge.
            EXPECT_GT(files.size(), 10u) << "too much is refused";
            for (const auto& [file, errors] : rules_of(format, *pack_).errors(files))
                ADD_FAILURE() << testing::PrintToString(errors) << "\n" << stories[file];
        }
    }

    const test::TemporaryAppData data_;
    // Needs data_ above it, because members are initialised in the order of their declaration.
    const fs::path plan_ = data_.scratch() / "plan.pdf";
    std::optional<PackInfo> pack_;
};

}

TEST_F(OfficialVerdict, AcceptsOddInvoicesThatOurCheckLetsPass)
{
    test::OddInvoices odd(20260131, data_.scratch());
    std::vector<Draft> drafts;
    for (int i = 0; i < 40; ++i) {
        const auto draft = odd.next();
        drafts.push_back({test::snapshot_of(draft.form, draft.parties), draft.changes});
    }
    expect_accepted(drafts, [](const Json& snapshot, const OutputFormat& format) {
        return has_errors(check_document(snapshot, format));
    });
}

TEST_F(OfficialVerdict, AcceptsOrdinaryInvoicesThatAreIssuedWithoutAWord)
{
    const sales::SalesRepository repository;
    test::OrdinaryInvoices ordinary(20260131);
    std::vector<Draft> drafts;
    for (int i = 0; i < 60; ++i) {
        const auto draft = ordinary.next();
        auto snapshot = test::snapshot_of(draft.form, draft.parties);
        if (sales::missing_for_final(snapshot).empty()
            && einvoice_fact_before_issuing(repository, snapshot).empty())
            drafts.push_back({std::move(snapshot), draft.story});
    }
    expect_accepted(drafts, [](const Json& snapshot, const OutputFormat& format) {
        for (const auto& finding : check_document(snapshot, format))
            EXPECT_NE(finding.severity, Severity::error) << to_text(finding);
        // No draft is refused here: an error of our own check is reported above, and the file is
        // still judged.
        return false;
    });
}

}
