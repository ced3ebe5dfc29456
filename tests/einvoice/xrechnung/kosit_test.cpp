/*
 * Runs the validator through a shell script named java that is put first in PATH, so a test
 * decides what the program writes and how it exits. The fixture builds a small active bundle;
 * java() sets the behaviour and answer() prepares the report that the script copies to the output
 * folder. Tests then call validate_xrechnung and check how report, exit code and faults become a
 * status, findings and a message. Others look at the state of the bundle, the kept reports and the
 * reading of official reports.
 */
#include "einvoice/xrechnung/kosit.h"

#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/validator_set.h"
#include "foundation/event_log.h"
#include "foundation/files/archive.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "platform/identity.h"
#include "support/app_data.h"
#include "support/small_disk.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace orvedo::einvoice {
namespace {

namespace fs = std::filesystem;
using Status = KositResult::Status;

// A program `java` of our own that does what each test says, with the report folder as $out.
class KositTest : public testing::Test {
protected:
    // Members are set up in this order: the invoice path needs app_data, and the former PATH is
    // read before the constructor changes it.
    test::TemporaryAppData app_data;
    std::string former_path = platform::environment("PATH");
    fs::path invoice = app_data.scratch() / "RE-1.xml";

    KositTest()
    {
        // The validator has to be in the bundle and the bundle has to be the current one before
        // its files are taken over into the artefacts folder. The jar is plain text, since the
        // script never opens it.
        const auto bundle = get_xr_bundle_root() / "b";
        test::write_text(bundle / "validator/validator-1.6.0-standalone.jar", "a program");
        test::write_text(bundle / "configuration/scenarios.xml", "<scenarios/>");
        write_current_bundle_id(get_xr_bundle_root(), "b");
        const auto artefacts = get_artefacts_dir(bundle);
        fs::create_directories(artefacts);
        materialize_validator(BundleFiles(bundle), artefacts, [](const std::string&) {});
        test::write_text(invoice, "<Invoice/>");
        ::setenv("PATH", (app_data.scratch().string() + ":" + former_path).c_str(), 1);
    }
    // The body runs before the members are destroyed, so former_path is still there to be put
    // back.
    ~KositTest() override { ::setenv("PATH", former_path.c_str(), 1); }

    // Replaces the program, so the last call counts. The script walks through its arguments up to
    // -o, remembers the value after -r on the way and takes the one after -o as $out. It exits
    // with 9 if the resource folder has no scenarios.xml, so a wrong -r shows up as a failed run.
    void java(const std::string& script)
    {
        const auto program = app_data.scratch() / "java";
        test::write_text(program,
            "#!/bin/sh\nwhile [ \"$1\" != -o ]; do [ \"$1\" = -r ] && resources=$2; shift; done\nout=$2\n"
            "[ -f \"$resources/scenarios.xml\" ] || exit 9\n"
                + script + "\n");
        // Without the right to execute, the script could not be started as a program.
        fs::permissions(program, fs::perms::owner_all);
    }
    // The assessment decides, whatever the scenario before it says.
    std::string answer(const std::string& assessment, const std::string& steps = {})
    {
        // The same file is overwritten by each call, so a command returned earlier copies the
        // newest report. A test that needs two reports at once must move them away.
        const auto report = app_data.scratch() / "answer.xml";
        test::write_text(report,
            R"(<rep:report xmlns:rep="http://www.xoev.de/de/validator/varl/1" xmlns:s="s" valid="false">)"
            R"(<rep:scenarioMatched><s:scenario><s:customLevel level="warning">BR-CL-23</s:customLevel>)"
            R"(<s:acceptMatch>/rep:report/rep:assessment[1]/rep:accept[1]</s:acceptMatch></s:scenario>)"
                + steps + "</rep:scenarioMatched><rep:assessment>" + assessment
                + "</rep:assessment></rep:report>");
        // The name in the output folder is fixed to RE-1, which matches the fixture's invoice.
        return "cp '" + report.string() + "' \"$out/RE-1-report.xml\"";
    }
};

TEST_F(KositTest, OnlyAnAcceptingReportOfThisRunAccepts)
{
    const std::string accept = "<rep:accept/>";
    const std::string reject = "<rep:reject/>";
    // Without a complete report there is no verdict, however the program ended: exit 0 with no
    // file, a kill by signal and a cut report are all errors and not rejections.
    const struct {
        const char* what;
        std::string script;
        Status expected;
    } cases[] = {
        {"accepted", answer(accept), Status::acceptable},
        {"wrote nothing", "exit 0", Status::error},
        {"crashed", "kill -9 $$", Status::error},
        {"wrote half a report", "echo '<rep:report' > \"$out/RE-1-report.xml\"", Status::error},
    };
    for (const auto& [what, script, expected] : cases) {
        java(script);
        EXPECT_EQ(to_text(validate_xrechnung(invoice).status), to_text(expected)) << what;
    }
    // An accepting report together with a failing exit code is a contradiction, and neither side
    // wins. The rejecting report below agrees with exit 1 and therefore counts.
    java(answer(accept) + "\nexit 1");
    EXPECT_EQ(validate_xrechnung(invoice).status, Status::unknown) << "report and exit code disagree";
    java(answer(reject) + "\nexit 1");
    EXPECT_EQ(validate_xrechnung(invoice).status, Status::rejected);
    // The outcome must also reach the log, with the file name and the verdict in one line.
    EXPECT_NE(test::read_text(get_safe_log_path("validator_backend.log")).find("INFO - RE-1.xml: REJECTED"),
        std::string::npos);
    // The script would run for 30 seconds. The callback asks for the end at once, so the result
    // must be cancelled and not an error.
    java("sleep 30");
    EXPECT_EQ(validate_xrechnung(invoice, {.cancelled = [] { return true; }}).status, Status::cancelled);
}

TEST_F(KositTest, WhatJavaSaysIsPassedOn)
{
    // Written without java(), so it answers the same way whatever arguments it is called with.
    test::write_text(
        app_data.scratch() / "java", "#!/bin/sh\necho UnsupportedClassVersionError >&2\nexit 1\n");
    fs::permissions(app_data.scratch() / "java", fs::perms::owner_all);
    const auto result = validate_xrechnung(invoice);
    // Exit 1 alone could be taken for a rejected invoice. As no report exists, it must be marked
    // as a failure of Java, and its error output must appear in both message and log.
    EXPECT_TRUE(result.java_has_failed);
    EXPECT_NE(result.message.find("UnsupportedClassVersionError"), std::string::npos) << result.message;
    const auto log = test::read_text(get_safe_log_path("validator_backend.log"));
    EXPECT_NE(log.find("UnsupportedClassVersionError"), std::string::npos) << log;
}

TEST_F(KositTest, AReportThatDoesNotFitOnTheDiskBlamesNoInvoice)
{
    const auto reports = app_data.scratch() / "reports";
    test::on_small_disk(reports, 1, [&] {
        // The disk is filled before the runs, so reports have no room. No report and half a report
        // must both lead to the message about space and to an error, never to a rejection of the
        // invoice.
        test::fill_disk(reports);
        for (const auto* script : {"exit 1", "echo '<rep:report' > \"$out/RE-1-report.xml\""}) {
            java(script);
            const auto result = validate_xrechnung(invoice, {.output_dir = reports});
            EXPECT_EQ(result.status, Status::error);
            EXPECT_TRUE(result.message.ends_with("Auf dem Laufwerk ist kein Platz mehr.")) << result.message;
        }
    });
}

TEST_F(KositTest, ManyFilesShareARunAndKeepTheirOwnVerdicts)
{
    // The returned command is not needed here. Renaming the file keeps it from being overwritten
    // by the next answer().
    const auto report = [&](const char* name, const std::string& assessment) {
        answer(assessment);
        fs::rename(app_data.scratch() / "answer.xml", app_data.scratch() / name);
    };
    report("good", "<rep:accept/>");
    report("bad", "<rep:reject/>");
    // Files that end in "bad" are rejected; "crash" ends the run that it is part of.
    java("echo run >> " + (app_data.scratch() / "runs").string()
        + "\nwhile [ \"$1\" != report ]; do shift; done; shift\ncase \"$*\" in *crash*) exit 7 ;; esac\n"
          "rejected=0\nfor xml; do verdict=good; case \"$xml\" in *bad.xml) verdict=bad; "
          "rejected=$((rejected + 1)) ;; esac\ncp \""
        + app_data.scratch().string()
        + "/$verdict\" \"$out/$(basename \"$xml\" .xml)-report.xml\"; done\nexit $rejected");
    std::vector<fs::path> files;
    // Two files are called a.xml. Their reports would both be a-report.xml in one output folder,
    // so the second needs a run of its own: the first run takes a, bad and c, the other takes
    // other/a.
    for (const auto* name : {"a.xml", "bad.xml", "other/a.xml", "c.xml"})
        test::write_text(files.emplace_back(app_data.scratch() / name), "<Invoice/>");
    // Reads the list by reference, so the second call below includes the file added in between.
    // The verdicts must follow the order of the list, not that of the runs.
    const auto verdicts = [&] {
        std::string text;
        for (const auto& result : validate_xrechnungen(files))
            text += to_text(result.status) + " ";
        return text;
    };
    // The script exits with the number of rejected files, here 1 for the first run. That code must
    // not spoil the verdicts of the accepted files beside it.
    EXPECT_EQ(verdicts(), "ACCEPTABLE REJECTED ACCEPTABLE ACCEPTABLE ");
    EXPECT_EQ(test::read_text(app_data.scratch() / "runs"), "run\nrun\n") << "one more for the second a.xml";
    test::write_text(files.emplace_back(app_data.scratch() / "crash.xml"), "<Invoice/>");
    // The run that holds crash.xml exits with 7 before it writes a report. The others must still
    // get their verdicts, and the error stays with the file that caused it.
    EXPECT_EQ(verdicts(), "ACCEPTABLE REJECTED ACCEPTABLE ACCEPTABLE error ");
}

TEST_F(KositTest, WhatNoValidatorMaySeeEndsBefore)
{
    // Leaves a mark if the program is ever started. The last line of the test checks this for all
    // the cases together.
    java("touch '" + (app_data.scratch() / "started").string() + "'");
    // A document type is an error, not a rejection, and is found before Java starts.
    test::write_text(invoice, "<!DOCTYPE a [<!ENTITY b SYSTEM 'file:///etc/passwd'>]><a>&b;</a>");
    EXPECT_EQ(validate_xrechnung(invoice).status, Status::error);
    // XML that breaks off is the invoice's own fault, hence rejected, with the line where the text
    // ends.
    test::write_text(invoice, "<Invoice>\n<cut");
    const auto cut = validate_xrechnung(invoice);
    EXPECT_EQ(cut.status, Status::rejected);
    EXPECT_EQ(cut.findings.at(0).line, 2);
    test::write_text(invoice, "<Invoice/>");
    // The jar no longer matches what was taken over from the bundle, so it must not be run, and
    // the validator counts as not available.
    test::write_text(find_validator_set(get_active_autogen_dir())->jar, "exchanged");
    EXPECT_EQ(validate_xrechnung(invoice).status, Status::error);
    EXPECT_FALSE(get_validator_info().is_available());
    EXPECT_FALSE(fs::exists(app_data.scratch() / "started"));
}

TEST_F(KositTest, SaysWhenTheBundleItselfHasNoValidator)
{
    // Both paths are asked for while the folders still exist, because they are needed for the
    // removals below.
    const auto artefacts = get_active_autogen_dir();
    const auto bundle = get_active_bundle_dir();
    remove_tree(artefacts);
    // The bundle still has its validator and just the prepared copy is gone, so the problem names
    // Autogen. Once the bundle's own folder is gone too, the message must say that instead.
    EXPECT_NE(get_validator_info().problem.find("Autogen"), std::string::npos);
    remove_tree(bundle / "validator");
    EXPECT_NE(validate_xrechnung(invoice).message.find("enthält keinen Validator"), std::string::npos);
}

TEST_F(KositTest, KeepsTheNewestReportsAndNoneAmongTheLogs)
{
    java(answer("<rep:accept><rep:explanation><html><body>Gut</body></html></rep:explanation></rep:accept>"));
    // Twelve runs leave ten report folders, so the two oldest are removed.
    for (int run = 0; run < 12; ++run)
        validate_xrechnung(invoice);
    const auto reports = get_data_dir() / "validator_reports";
    EXPECT_EQ(std::distance(fs::directory_iterator(reports), fs::directory_iterator()), 10);
    // A folder below the logs is not accepted as the place for reports. They go to the usual one,
    // where each run has its own folder, hence the two steps up from the file.
    const auto result = validate_xrechnung(invoice, {.output_dir = get_logs_root() / "gate"});
    EXPECT_EQ(result.report_xml.parent_path().parent_path(), reports) << result.message;
    // The page for people is taken from the explanation inside the assessment.
    EXPECT_NE(test::read_text(result.report_html).find("Gut"), std::string::npos);
}

TEST_F(KositTest, FindingsCarryTheLevelOfTheScenarioAndTheTermsName)
{
    // The first message says error, but the scenario in answer() sets BR-CL-23 to warning, and
    // that level wins. The second has neither text nor code, so its id and line number must do.
    java(answer("<rep:reject/>",
        R"(<rep:validationStepResult id="val-sch"><rep:message level="error" code="BR-CL-23" )"
        R"(xpathLocation="/Q{urn:a}Invoice[1]/Q{urn:b}InvoiceLine[2]">Unit code (BT-130)</rep:message>)"
        R"(<rep:message level="fatal" lineNumber="12" id="val-xsd.1"/></rep:validationStepResult>)"));
    const auto findings = validate_xrechnung(invoice).findings;
    ASSERT_EQ(findings.size(), 2u);
    EXPECT_EQ(findings[0].severity, Severity::warning);
    // The term is read from the brackets in the message text, "(BT-130)", and gives the field its
    // name.
    EXPECT_EQ(findings[0].term, "BT-130");
    EXPECT_FALSE(findings[0].field.empty());
    // The namespaces in Q{...} are removed from the path, while the positions stay.
    EXPECT_EQ(findings[0].place, "/Invoice[1]/InvoiceLine[2]");
    EXPECT_EQ(format_issue_for_display(findings[1]),
        "❌ Validierungsfehler (Step: val-sch)\n   Code: val-xsd.1\n   Ort: Zeile 12\n   Schritt: val-sch");
}

TEST_F(KositTest, AnAssessmentWithoutMessagesStillSaysWhereAndWhy)
{
    // There are no messages from steps, so the finding comes from the assessment itself. The
    // location is empty and the path supplies "line: 7"; of the test expression just the rule name
    // BR-DE-15 is kept.
    java(answer(
        R"(<rep:reject><rep:location/><rep:path line="7"/><rep:code test="BR-DE-15 and x"/></rep:reject>)"));
    const auto findings = validate_xrechnung(invoice).findings;
    ASSERT_EQ(findings.size(), 1u);
    EXPECT_EQ(findings[0].place, "line: 7");
    EXPECT_EQ(findings[0].rule, "BR-DE-15");
    EXPECT_EQ(findings[0].step, "assessment-reject");
}

TEST_F(KositTest, TellsWhatIsThereOfTheBundle)
{
    // The version comes from the manifest, not from the folder name "b".
    test::write_text(get_active_bundle_dir() / "manifest.json", R"({"bundleVersion": "3.0.2"})");
    auto status = get_bundle_status();
    EXPECT_TRUE(status.available);
    EXPECT_EQ(status.version, "3.0.2");
    // One missing file makes the whole bundle unavailable, but the parts are reported separately:
    // the jar is still there, and exactly one error names what is absent.
    fs::remove(get_active_autogen_dir() / "validator/scenarios/scenarios.xml");
    status = get_bundle_status();
    EXPECT_FALSE(status.available);
    EXPECT_TRUE(status.components.jar);
    EXPECT_EQ(status.errors, std::vector<std::string>{"scenarios.xml fehlt"});
    // With no bundle folder at all the status still has to come back, with errors in it.
    remove_tree(get_active_bundle_dir());
    EXPECT_FALSE(get_bundle_status().errors.empty());
}

TEST_F(KositTest, AFileWithoutRulesIsRejectedWithItsKind)
{
    const auto report = test::standards_data("validator-reports/no-scenario-report.xml");
    if (report.empty())
        GTEST_SKIP() << "official reports not found";
    // The report is an official one for a document that matched no scenario. Exit 1 goes with it,
    // so both agree on the rejection.
    java("cp '" + report.string() + "' \"$out/RE-1-report.xml\"; exit 1");
    // The identifier ends in "basic", and the message must turn it into a name that a reader
    // knows.
    test::write_text(
        invoice, "<Invoice><CustomizationID>urn:factur-x.eu:1p0:basic</CustomizationID></Invoice>");
    const auto result = validate_xrechnung(invoice);
    EXPECT_EQ(result.status, Status::rejected);
    ASSERT_EQ(result.findings.size(), 1u);
    EXPECT_TRUE(result.findings[0].message.ends_with("keine Regeln: Factur-X BASIC."))
        << result.findings[0].message;
}

TEST(ValidationReport, ReadsTheOfficialForm)
{
    // Findings do not decide the verdict: two of the documents are acceptable although they have
    // an info or a warning. The first finding must carry the rule listed here.
    const struct {
        const char* file;
        Verdict verdict;
        const char* rule;
        Severity severity;
    } cases[] = {
        {"01.01a-INVOICE_ubl", Verdict::acceptable, "BR-DE-TMP-32", Severity::info},
        {"01.01a-ubl-unknown-unit", Verdict::acceptable, "BR-CL-23", Severity::warning},
        {"01.01a-ubl-wrong-payable-amount", Verdict::rejected, "BR-CO-16", Severity::error},
    };
    for (const auto& [file, verdict, rule, severity] : cases) {
        const auto path = test::standards_data("validator-reports/" + std::string(file) + "-report.xml");
        // One absent report ends the whole test as skipped, not just its own row.
        if (path.empty())
            GTEST_SKIP() << "official reports not found";
        const auto report = read_validation_report(path);
        EXPECT_EQ(report.verdict, verdict) << file;
        ASSERT_FALSE(report.findings.empty()) << file;
        EXPECT_EQ(report.findings[0].rule, rule) << file;
        EXPECT_EQ(report.findings[0].severity, severity) << file;
        EXPECT_FALSE(report.html.empty()) << file;
        EXPECT_TRUE(report.conformance.starts_with("Das geprüfte Dokument enthält")) << report.conformance;
    }
}

}
}
