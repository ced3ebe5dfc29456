/*
 * Restores backups over a database that has gone on since, and checks what becomes of issued
 * documents, their numbers and their PDFs. The fixture drafts, issues and prints through one
 * repository, lets go of it for a restore and takes the next one from the restore's callback. A
 * restore asks its questions in modal messages, so a timer clicks the chosen answer and gathers
 * the texts in told_. One test runs through random histories, the others play a single case each.
 */
#include "sales/document/document_facts.h"
#include "ui/shell/start/restore_database.h"

#include "database/upkeep/admin.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/related/series.h"
#include "sales/rules/draft.h"
#include "sales/steps/free_number.h"
#include "sales/store/document_copies.h"
#include "sales/store/lost_database.h"
#include "sales/store/sales_repository.h"
#include "ui/shell/start/newer_copies.h"
#include "ui/widgets/application.h"

#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <random>

namespace orvedo::ui {
namespace {

using namespace sales;
using testing::HasSubstr;
using testing::IsEmpty;

// Object names of the buttons in a message, by which the timer finds the answer.
constexpr const char* TAKE_OVER = "message_ok";
constexpr const char* LEAVE = "message_no";
constexpr const char* LATER = "message_cancel";

class RestoredBackup : public ui::test::WidgetTest {
protected:
    RestoredBackup()
    {
        // Runs inside the event loop of the modal message, while the test itself waits in
        // restore(). A modal widget without a message_text label is left alone.
        QObject::connect(&user_, &QTimer::timeout, [this] {
            const auto* message = QApplication::activeModalWidget();
            const auto* text = message ? message->findChild<QLabel*>("message_text") : nullptr;
            if (!text)
                return;
            told_ += text->text().toStdString() + "\n";
            // A message without the chosen button gets its OK instead, so a mere notice does not
            // keep the test waiting.
            auto* button = message->findChild<QPushButton*>(answer_);
            (button ? button : message->findChild<QPushButton*>("message_ok"))->click();
        });
        // With an interval of 0 it fires on each turn of the event loop, so messages that follow
        // one another are answered in turn.
        user_.start(0);
    }

    // For another customer each time.
    void draft(const std::string& type, const std::string& number, const std::string& based_on = {})
    {
        Json document = {{"meta", {{"doc_type", type}, {"updated_at", local_now_iso()}}},
            {"doc", {{"document_number", number}}},
            {"buyer", {{"name", fmt::format("Kunde {}", ++customers_)}}}};
        set_status(document, "DRAFT");
        // based_on is empty for a new document. When a stored one is saved again, it is the
        // version on hand.
        repository_->save_document_snapshot(document, {type, based_on});
    }

    void issue(const std::string& type, const std::string& number)
    {
        auto document = *repository_->load_document(type, number);
        // Taken before the save: the list of draft files and the save itself both refer to the
        // version that is being replaced.
        const auto version = version_of(type, number);
        set_status(document, "FINAL");
        set_path(document, "meta.status_updated_at", local_now_iso());
        set_path(document, "meta.issued_at", local_now_iso());
        set_path(document, DRAFT_FILES, list_artifact_ids(version));
        repository_->save_document_snapshot(document, {type, version, true});
    }

    std::string version_of(const std::string& type, const std::string& number)
    {
        return text_at(*repository_->load_document(type, number), "meta.snapshot_id");
    }

    // Registers a PDF for the current version and returns its path in the artifact store. The
    // scratch file is written over by each call, so a later comparison has to read the returned
    // path.
    std::filesystem::path print(const std::string& type, const std::string& number, const std::string& text)
    {
        const auto file = data_.scratch() / "print.pdf";
        orvedo::test::write_text(file, text);
        const auto version = version_of(type, number);
        register_artifact(version, KIND_PDF, type, file);
        return active_artifacts_root() / artifact_rel_path(version, KIND_PDF, type);
    }

    void restore(const std::filesystem::path& backup, const char* answer)
    {
        answer_ = answer;
        told_.clear();
        // Gives up the fixture's hold on the database before it is restored. The callback then
        // opens a new repository and settles the copies, so a pointer taken from repository_
        // earlier does not lead to the current one.
        repository_.reset();
        restore_local_database(nullptr, backup, [&] {
            repository_ = std::make_shared<SalesRepository>();
            settle_copies(*repository_);
            return repository_;
        });
    }

    // The base class is built first, so the repository already opens in the test's own
    // application-data folder.
    std::shared_ptr<SalesRepository> repository_ = std::make_shared<SalesRepository>();
    // The texts of the messages since the last restore began, one after the other.
    std::string told_;

private:
    QTimer user_;
    const char* answer_ = "";
    int customers_ = 0;
};

// A history of sixty random steps, with backups restored and answered in any way.
class RestoredHistory : public RestoredBackup, public testing::WithParamInterface<unsigned> { };

// The list sent holds what customers have received. Whatever a step does, each number in it must
// keep its holder and each PDF its text.
TEST_P(RestoredHistory, LeavesWhatACustomerHasInHand)
{
    struct Sent {
        std::string type;
        std::string number;
        std::string customer;
        std::filesystem::path pdf;
        std::string print;
    };
    std::vector<Sent> sent;
    std::vector<std::filesystem::path> backups;
    // The seed is the test's parameter, so a failing history can be drawn again.
    std::mt19937 random(GetParam());
    const auto any = [&](size_t count) { return random() % count; };
    for (int step = 0; step < 60; ++step) {
        const std::string type = std::array{"INVOICE", "INVOICE", "OFFER", "OC"}[any(4)];
        const auto drafts = repository_->list_documents_strict(type, {.status = {"DRAFT"}});
        // Empty when this type has no draft. The steps that need one then do nothing.
        const auto number = drafts.empty() ? std::string() : drafts[any(drafts.size())].id;
        const auto customer = fmt::format("K{}", any(2));
        // Of nine values, 0 to 2 make a new draft, 3 makes a backup, 4 restores one, 5 deletes a
        // draft, 6 saves it again for another customer, and 7 and 8 issue it. A 4 without a backup
        // so far falls through to the last branch and issues a draft too.
        const auto action = any(9);
        if (action < 3)
            draft(type, *next_free_number(*repository_, {to_lower(type), customer}));
        else if (action == 3)
            backups.push_back(database::create_backup(std::to_string(step)).backup_path);
        else if (action == 4 && !backups.empty())
            restore(backups[any(backups.size())], std::array{TAKE_OVER, LEAVE, LATER}[any(3)]);
        else if (!number.empty())
            try {
                // Printed as a draft first, so an issued document whose PDF still held this text
                // would fail the comparison below.
                print(type, number, "draft");
                if (action == 5)
                    repository_->delete_document(type, number);
                else if (action == 6)
                    draft(type, number, version_of(type, number));
                else {
                    issue(type, number);
                    const auto text = fmt::format("{} of step {}", number, step);
                    const auto pdf = print(type, number, text);
                    const auto name = text_at(*repository_->load_document(type, number), "buyer.name");
                    // The first print under a path stays the measure. A later one at the same path
                    // adds no entry, and the file is still compared with the first text.
                    if (std::ranges::find(sent, pdf, &Sent::pdf) == sent.end())
                        sent.push_back({type, number, name, pdf, text});
                }
            } catch (const SaveConflict& refusal) {
                // A conflict is accepted only if it says that the number is already issued. The
                // step has then added nothing to sent.
                EXPECT_THAT(refusal.what(), HasSubstr("schon ausgestellt"));
            }
        for (const auto& each : sent) {
            // Must also find a document that was left out of the restored database or not yet
            // decided on, since the restores above answer in all three ways.
            const auto holder = repository_->find_number_holder(each.type, each.number);
            ASSERT_TRUE(holder) << each.number << " is free after step " << step;
            ASSERT_EQ(text_at(*holder, "buyer.name"), each.customer) << each.number << ", step " << step;
            ASSERT_EQ(orvedo::test::read_text(each.pdf), each.print) << "step " << step;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(, RestoredHistory, testing::Values(9, 19, 350));

TEST_F(RestoredBackup, TellsWhatIsMissingAndBillsNoSeriesTwice)
{
    draft("INVOICE", "RE-7");
    issue("INVOICE", "RE-7");
    const database::SQLiteStore store(repository_->db_path());
    Series series(store);
    // The series starts today and the backup is made before RE-7-01 exists. That no series is due
    // further down shows that the restore takes this invoice into account, even when it is left
    // out.
    series.upsert_series_template({{"source_doc_id", "RE-7"}, {"start_date", to_iso(today())}});
    const auto backup = database::create_backup().backup_path;
    // Nothing was added since the backup, and still the warning about numbers has to come.
    restore(backup, TAKE_OVER);
    EXPECT_THAT(told_, HasSubstr("Vergeben Sie keine Nummer noch einmal")) << "it may come from another PC";
    draft("INVOICE", "RE-7-01");
    issue("INVOICE", "RE-7-01");
    const auto pdf = print("INVOICE", "RE-7-01", "as sent");
    draft("OC", "AB-1");

    // Both passes restore the same backup, so the second starts from a database that had taken the
    // documents over and must name them again.
    for (const auto* answer : {TAKE_OVER, LEAVE}) {
        restore(backup, answer);
        EXPECT_THAT(told_, HasSubstr("Auftragsbestätigung AB-1\nRechnung RE-7-01"));
        EXPECT_THAT(told_, HasSubstr("Es fehlt, was seit dem " + to_german(today()) + " dazukam: Zahlungen"));
        EXPECT_THAT(told_, HasSubstr("Vergleichen Sie vor dem nächsten DATEV-Export die Debitorenkonten"));
        EXPECT_THAT(series.list_due_series_templates(), IsEmpty()) << answer;
        EXPECT_EQ(resolve_artifact_path(version_of("INVOICE", "RE-7-01"), KIND_PDF), pdf);
        // The backup holds RE-7. With RE-7-01 taken over that makes 2, with it left out 1.
        EXPECT_EQ(repository_->list_invoices_for_archive_strict().size(), answer == TAKE_OVER ? 2 : 1);
        // Taking over and leaving out both settle the question, unlike an answer of later.
        EXPECT_FALSE(may_have_newer_copies(*repository_));
        auto db = database::open_connection(repository_->db_path(), database::Access::read);
        // Leaving an invoice out is put on record with its number. After taking over there is no
        // such row and the text is empty.
        EXPECT_EQ(as_text(database::query_value(
                      db, "SELECT entity_id FROM audit_events WHERE action = 'invoice_left_out'")),
            answer == TAKE_OVER ? "" : "RE-7-01");
    }
}

TEST_F(RestoredBackup, AsksAgainUntilTheUserHasDecided)
{
    draft("INVOICE", "RE-1");
    const auto backup = database::create_backup().backup_path;
    draft("INVOICE", "RE-2");
    restore(backup, LATER);
    int number = 1;
    // The first candidate is RE-2, as the counter is raised before it is used. The restored
    // database lacks it, but an open question keeps it taken, so RE-3 comes back.
    const auto free
        = repository_->first_free_number("INVOICE", [&] { return fmt::format("RE-{}", ++number); });
    EXPECT_EQ(free, "RE-3") << "the draft RE-2 would be gone before he is asked again";
    draft("INVOICE", "RE-3");
    // A second repository plays the next start of the program. The question must still be open,
    // although a new draft was saved in between.
    const SalesRepository next_start;
    settle_copies(next_start);
    EXPECT_TRUE(may_have_newer_copies(next_start));
}

// The loss may be told days after the restore, when the database has gone on.
TEST_F(RestoredBackup, NamesAllThatIsMissingSinceItsDayWheneverItIsTold)
{
    draft("OFFER", "AN-1");
    {
        SQLite::Database db(repository_->db_path().string(), SQLite::OPEN_READWRITE);
        // Moves the changes back before the backup is made, so the messages have to name
        // 30.12.2025 and not the day of the test. The block closes this connection before the
        // backup.
        db.exec("UPDATE change_journal SET changed_at_utc = '2025-12-30T12:00:00Z'");
    }
    const auto backup = database::create_backup().backup_path;
    draft("OFFER", "AN-2");
    restore(backup, LATER);
    draft("OFFER", "AN-3");
    told_.clear();
    offer_newer_copies(nullptr, *repository_);
    EXPECT_THAT(told_, HasSubstr("Angebot AN-2"));
    EXPECT_THAT(told_, HasSubstr("was seit dem 30.12.2025 dazukam: Zahlungen"));

    const auto database = repository_->db_path();
    repository_.reset();
    std::filesystem::remove(database);
    repository_ = std::make_shared<SalesRepository>(); // an empty one: the offers since the backup are lost
    restore(backup, TAKE_OVER);
    EXPECT_THAT(
        told_, HasSubstr("was seit dem 30.12.2025 dazukam: Angebote, Auftragsbestätigungen, Zahlungen"));
    EXPECT_THAT(told_, HasSubstr("Vergeben Sie keine Nummer noch einmal"));
}

TEST_F(RestoredBackup, OfAnotherCompanyKeepsItsOwnInvoices)
{
    draft("INVOICE", "RE-1");
    issue("INVOICE", "RE-1");
    const auto backup = database::create_backup().backup_path;
    const auto database = repository_->db_path();
    repository_.reset();
    std::filesystem::remove(database);
    // The copies go along with the database, so the second RE-1 begins in an empty company. The
    // customer counter runs on and gives it to Kunde 2. Finding Kunde 1 at the end proves that the
    // backup's own invoice stayed, even with TAKE_OVER.
    std::filesystem::remove_all(get_sales_root());
    repository_ = std::make_shared<SalesRepository>();
    draft("INVOICE", "RE-1");
    issue("INVOICE", "RE-1");
    restore(backup, TAKE_OVER);
    EXPECT_THAT(told_, HasSubstr("RE-1: In der Datenbank steht unter dieser Nummer eine andere Rechnung."));
    EXPECT_EQ(text_at(*repository_->load_document("INVOICE", "RE-1"), "buyer.name"), "Kunde 1");
}

TEST_F(RestoredBackup, AnInvoiceWithTheNumberOfAnIssuedOfferLeavesItsCopy)
{
    draft("OFFER", "2027-1");
    const auto backup = database::create_backup().backup_path;
    issue("OFFER", "2027-1");
    // The database is back at the draft of the offer, and its issued form lives on as a copy.
    restore(backup, LEAVE);
    draft("INVOICE", "2027-1");
    // The invoice bears the same number but is another type. Settling must not take it for the
    // offer and drop the copy.
    settle_copies(*repository_);
    EXPECT_TRUE(is_issued(document_status(*repository_->find_number_holder("OFFER", "2027-1"))));
}

}
}
