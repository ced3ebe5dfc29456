/*
 * Checks the links between documents and the files attached to them, both through the repository.
 * Links are tried with and without a database, by hand and as a result of saving a converted
 * document. Attachments are copied into a store of their own while a database row holds the
 * relative path, so the tests look at both sides: what stays after a removal, what a failed insert
 * leaves behind, and which stored paths are refused.
 */
#include "foundation/settings/mode_paths.h"
#include "sales/store/repository_fixture.h"

namespace orvedo::sales {
namespace {

using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

class DocumentPapers : public RepositoryTest {
protected:
    // Turns each link into one line of direction, type and number, seen from the given document.
    // The same link therefore reads "out" at its source and "in" at its target.
    std::vector<std::string> links(const std::string& type, const std::string& id)
    {
        std::vector<std::string> result;
        for (const auto& linked : repository_.list_document_links(type, id))
            result.push_back(linked.direction + " " + linked.link.link_type + " " + linked.linked_doc_number);
        return result;
    }
};

TEST_F(DocumentPapers, ALinkIsKeptOnceAndNeverToItself)
{
    // The type is given as angebot but found under OFFER below, so names are brought to one form
    // before they are stored.
    DocumentLink link{"angebot", "AN-1", "INVOICE", "RE-1"};
    EXPECT_TRUE(repository_.create_document_link(link));
    // The ids stay the same, so the second call must renew the existing link. The list then shows
    // the new number once instead of two entries.
    link.target_doc_number = "Rechnung 1";
    EXPECT_TRUE(repository_.create_document_link(link));
    EXPECT_THAT(links("OFFER", "AN-1"), UnorderedElementsAre("out OFFER_TO_INVOICE Rechnung 1"));
    EXPECT_THAT(links("INVOICE", "RE-1"), UnorderedElementsAre("in OFFER_TO_INVOICE AN-1"));
    EXPECT_FALSE(repository_.create_document_link({"OFFER", "AN-1", "OFFER", "AN-1"}));
    EXPECT_FALSE(repository_.create_document_link({"OFFER", "AN-1", "INVOICE", " "}));
}

TEST_F(DocumentPapers, AConvertedDocumentIsLinkedToItsSources)
{
    // Both sources are saved before the invoice that refers to them.
    for (auto source : {document("OC", "AB-7"), document("OFFER", "AN-3")})
        repository_.save_document_snapshot(source);
    auto snapshot = invoice("RE-1");
    // The context names an order confirmation and, besides it, the offer, so one save has to
    // create two links.
    snapshot["meta"]["workflow_link_context"] = {{"auto_link_enabled", true}, {"origin", "workflow"},
        {"source_doc_type", "OC"}, {"source_doc_id", "AB-7"}, {"source_offer_doc_id", "AN-3"}};
    repository_.save_document_snapshot(snapshot);
    EXPECT_THAT(
        links("INVOICE", "RE-1"), UnorderedElementsAre("in OC_TO_INVOICE AB-7", "in OFFER_TO_INVOICE AN-3"));

    // A new document with the reused number must not show the old one's papers.
    EXPECT_TRUE(repository_.delete_document("INVOICE", "RE-1"));
    EXPECT_THAT(links("INVOICE", "RE-1"), IsEmpty());
    // Looks again without the database, since a link left in the files would otherwise come back.
    SalesBinding files_only;
    files_only.use_db = false;
    EXPECT_THAT(SalesRepository(files_only).list_document_links("INVOICE", "RE-1"), IsEmpty());
}

TEST_F(DocumentPapers, LinksMadeWithoutDatabaseEnterItLater)
{
    SalesBinding files_only;
    files_only.use_db = false;
    SalesRepository offline(files_only);
    EXPECT_TRUE(offline.create_document_link({"OFFER", "AN-1", "OC", "AB-1"}));
    EXPECT_THAT(offline.list_document_links("OC", "AB-1"), SizeIs(1));
    // A repository with the default binding must take over the link that the offline one could
    // only keep in files.
    EXPECT_THAT(SalesRepository().list_document_links("OC", "AB-1"), SizeIs(1));
}

TEST_F(DocumentPapers, AnAttachmentIsCopiedAndStaysInTheStoreAfterRemoval)
{
    // The name has leading dots, a run of spaces and capitals in its ending. The stored name loses
    // all three, while the display name keeps them.
    const auto source = data_.scratch() / "..Lieferschein   März.PDF";
    test::write_text(source, "Schein");
    const auto added = repository_.add_document_attachment("INVOICE", "RE/2024/1", source);
    // The slashes of the number become underscores, as RE/2024/1 would otherwise open two more
    // folders. The attachment id in front keeps files of the same name apart.
    EXPECT_EQ(added.rel_path, "invoice/RE_2024_1/" + added.attachment_id + "_Lieferschein März.pdf");
    EXPECT_EQ(added.display_filename, "..Lieferschein   März.PDF");
    EXPECT_EQ(added.mime_type, "application/pdf");
    EXPECT_EQ(added.size_bytes, 6);
    EXPECT_EQ(test::read_text(added.abs_path), "Schein");
    EXPECT_EQ(repository_.count_document_attachments("INVOICE", "RE/2024/1"), 1);

    EXPECT_TRUE(repository_.remove_document_attachment(added.attachment_id));
    // A second removal finds nothing and says so, and it leaves no audit row: the two rows counted
    // below fit the adding and the first removal.
    EXPECT_FALSE(repository_.remove_document_attachment(added.attachment_id));
    EXPECT_THAT(repository_.list_document_attachments("INVOICE", "RE/2024/1"), IsEmpty());
    EXPECT_TRUE(std::filesystem::exists(added.abs_path));
    EXPECT_THAT(audit_rows(), SizeIs(2));
}

TEST_F(DocumentPapers, RefusesAttachmentsThatCannotBeKept)
{
    EXPECT_THROW(
        repository_.add_document_attachment("INVOICE", "RE-1", data_.scratch() / "fehlt.pdf"), MissingFile);
    const auto source = data_.scratch() / "a.txt";
    test::write_text(source, "a");
    EXPECT_THROW(repository_.add_document_attachment("INVOICE", " ", source), InvalidDocument);

    auto db = database::open_connection(repository_.db_path(), database::Access::write);
    // Without its table the row cannot be written, although the source file is fine.
    db.exec("DROP TABLE document_attachments");
    EXPECT_ANY_THROW(repository_.add_document_attachment("INVOICE", "RE-1", source));
    // A failed attachment must not leave its copy behind. Empty folders may remain, since only
    // regular files are counted.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(get_document_attachments_root()))
        EXPECT_FALSE(entry.is_regular_file()) << entry.path();
}

// A row of a shared database must not lead out of the store.
TEST_F(DocumentPapers, AnUnsafeStoredPathLeadsNowhere)
{
    const auto source = data_.scratch() / "a.txt";
    test::write_text(source, "a");
    const auto id = repository_.add_document_attachment("INVOICE", "RE-1", source).attachment_id;
    auto db = database::open_connection(repository_.db_path(), database::Access::write);
    // Three ways out of the store: upwards with slashes, upwards with a backslash, and an absolute
    // path. The last one names a file that does exist, so a missing file cannot be the reason for
    // the refusal.
    for (const auto& path :
        {std::string("../../../scratch/a.txt"), std::string("..\\a.txt"), source.string()}) {
        // Needs no WHERE, as this test has stored a single attachment.
        database::execute(db, "UPDATE document_attachments SET rel_path = ?", {path});
        // The row itself is still found; only its path is withheld and the file reported as not
        // there.
        const auto found = repository_.resolve_document_attachment(id);
        EXPECT_TRUE(found->abs_path.empty()) << path;
        EXPECT_FALSE(found->exists);
    }
}

}
}
