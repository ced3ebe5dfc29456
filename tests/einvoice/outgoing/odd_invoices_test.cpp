#include "einvoice/mapping/document_mapping.h"
#include "einvoice/outgoing/output_run.h"
#include "einvoice/xrechnung/generator.h"
#include "einvoice/zugferd/profiles.h"
#include "support/odd_invoices.h"
#include "support/official_bundle.h"
#include "support/official_pack.h"
#include "support/official_rules.h"

#include <gmock/gmock.h>
#include <map>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

fs::path below_bundle(const std::string& name)
{
    for (const auto& entry : fs::recursive_directory_iterator(XRechnungGenerator().bundle_root()))
        if (entry.path().string().ends_with(name))
            return entry.path();
    throw std::runtime_error(name + " is missing");
}

// The rules that judge the files of a format.
test::OfficialRules rules_of(const OutputFormat& format, const PackInfo& pack)
{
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
    return generated.ok() ? generated.xml : "";
}

}

TEST(OddInvoices, AreRefusedByOurCheckOrAcceptedByTheOfficialRules)
{
    const test::TemporaryAppData data;
    const auto pack = test::install_official_pack(data.scratch());
    if (!pack || !test::OfficialRules::can_run() || !test::install_official_bundle())
        GTEST_SKIP() << "Java, Saxon or the standards data is absent";
    const auto plan = data.scratch() / "plan.pdf";
    test::write_text(plan, "%PDF-1.7");
    test::OddInvoices odd(20260131, data.scratch());
    std::vector<test::OddInvoices::Draft> drafts;
    for (int i = 0; i < 40; ++i)
        drafts.push_back(odd.next());

    for (auto format : {OutputFormat{.syntax = Syntax::UBL}, OutputFormat{.syntax = Syntax::CII},
             OutputFormat{.kind = OutputKind::zugferd_xml, .profile = USUAL_PROFILE}}) {
        std::map<fs::path, std::string> changes;
        std::vector<fs::path> files;
        for (const auto& draft : drafts) {
            const auto snapshot = test::snapshot_of(draft.form, draft.parties);
            const bool is_other_syntax
                = format.kind == OutputKind::xrechnung && effective_syntax(snapshot, format) != format.syntax;
            if (is_other_syntax || has_errors(check_document(snapshot, format)))
                continue;
            const auto xml = write(map_document(snapshot, [&](const Json&) { return plan; }), format, *pack);
            EXPECT_NE(xml, "") << draft.changes;
            files.push_back(data.scratch() / (std::to_string(files.size()) + ".xml"));
            changes[files.back()] = draft.changes;
            test::write_text(files.back(), xml);
        }
        EXPECT_GT(files.size(), 10u) << "the check refuses too much";
        for (const auto& [file, errors] : rules_of(format, *pack).errors(files))
            ADD_FAILURE() << testing::PrintToString(errors) << "\n" << changes[file];
    }
}

}
