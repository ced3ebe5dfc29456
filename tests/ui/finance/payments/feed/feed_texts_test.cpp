/*
 * Checks the texts around the bank feed without opening a window: the details of one booking, the
 * notice after an import and the sample statement offered to users. Input goes straight into the
 * functions that build the texts, and the tests compare captions, kinds and amounts.
 */
#include "foundation/json_access.h"
#include "ui/finance/payments/feed/import_texts.h"
#include "ui/finance/payments/feed/transaction_details.h"

#include "finance/statements/statement.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::ui {
namespace {

using finance::ImportReason;
using testing::ElementsAre;
using testing::HasSubstr;

std::vector<std::string> captions(const std::vector<InfoLine>& lines)
{
    std::vector<std::string> result;
    for (const auto& line : lines)
        result.push_back(line.caption);
    return result;
}

TEST(TransactionDetails, TellsWhatTheBankAddedToABooking)
{
    // refs is the stored JSON text. The other fields are the caption that ends the main lines, the
    // title of the extra section and the captions within it. Empty or null entries such as
    // iban_raw must bring no line, and "broken" shows that unreadable JSON still gives details.
    struct {
        const char* refs;
        const char *last_line, *more_title;
        std::vector<std::string> more;
    } const cases[] = {
        {R"({"csv_profile_id": "dkb_umsatzliste_v1", "dkb": {"status": "Gebucht", "umsatztyp": "Eingang", "iban_raw": ""}})",
            "Importprofil:", "DKB Felder:", {"Status:", "Umsatztyp:"}},
        {R"({"csv_profile_id": "dkb_umsatzliste_v1", "parser_refs": {"glaeubiger_id_raw": "DE98"}})",
            "Importprofil:", "DKB Felder:", {"Gläubiger-ID:"}},
        {R"({"bank_reference": "E2E-1", "source_format": "CAMT053"})", "Bankreferenz:", "", {}},
        {R"({"source_format": "MT940", "bank_reference": "", "dkb": null})",
            "Verwendungszweck:", "Referenzen:", {"source_format:"}},
        {"broken", "Verwendungszweck:", "Referenzen:", {}},
    };
    for (const auto& [refs, last_line, more_title, more] : cases) {
        const auto details = describe_transaction({{"amount", -5.5}, {"refs_json", refs}});
        // The booking names no currency, so EUR is put in.
        EXPECT_EQ(details.lines.front().value, "-5.50 EUR");
        EXPECT_EQ(details.lines.back().caption, last_line) << refs;
        EXPECT_EQ(details.more_title, more_title) << refs;
        EXPECT_EQ(captions(details.more), more) << refs;
    }
}

TEST(ImportNotice, SaysWhatBecameOfTheFile)
{
    using Kind = ImportNotice::Kind;
    // The counts and the message stay the same in each call, so a different notice can come from
    // status and reason alone.
    const auto notice = [](const char* status, ImportReason reason) {
        return import_notice({.status = status,
            .reason = reason,
            .message = "row 2: amount not parseable",
            .total = 3,
            .imported = 2,
            .errors = 1,
            .csv_profile = {.label = "DKB CSV"}});
    };
    EXPECT_EQ(notice("ERROR", ImportReason::error).kind, Kind::error);
    // A file with nothing but known bookings has the status WARNING, yet it is told as plain
    // information.
    EXPECT_EQ(notice("WARNING", ImportReason::duplicate_only).kind, Kind::info);
    const auto warning = notice("WARNING", ImportReason::parse_warning);
    EXPECT_EQ(warning.kind, Kind::warning);
    EXPECT_THAT(warning.text, HasSubstr("Warn-/Fehlerzeilen: 1"));
    // Also fixes the order: the message of the import is followed directly by the profile.
    EXPECT_THAT(warning.text, HasSubstr("Hinweis: row 2: amount not parseable\nCSV-Profil: DKB CSV"));
    EXPECT_EQ(notice("SUCCESS", ImportReason::success).kind, Kind::success);
}

TEST(SampleStatement, IsReadByTheProgramItself)
{
    // The sample has to pass the same reader as a real file, or users would copy a format that the
    // program refuses.
    const auto statement = finance::read_statement(finance::StatementFormat::csv, sample_statement_csv());
    std::vector<double> amounts;
    for (const auto& entry : statement.entries)
        amounts.push_back(entry.amount);
    EXPECT_THAT(amounts, ElementsAre(-49.9, 1200.0, -19.95));
    // An empty log means that the reader had nothing to remark on any row.
    EXPECT_TRUE(statement.log.empty());
}

}
}
