/*
 * Checks which picked files clear_picked_files removes: those that no document, preset or unsaved
 * draft names, once their note is old enough. The test picks six files, names four of them in
 * different places, and clears three times: at once, after the notes have aged while the share is
 * out of reach, and with the share back.
 */
#include "sales/files/picked_files.h"

#include "foundation/hash.h"
#include "foundation/paths.h"
#include "foundation/settings/mode_paths.h"
#include "sales/store/repository_fixture.h"

namespace orvedo::sales {

TEST_F(RepositoryTest, ClearsPickedFilesThatNothingEverNamed)
{
    const auto share = data_.scratch() / "share" / "document_attachments" / "editor";
    const auto pick = [](const std::filesystem::path& folder) {
        // Each pick gets its own folder, so files of the same name do not meet and the folder can
        // go with its file.
        const auto file = folder / random_uuid() / "Plan.pdf";
        note_picked_file(file);
        test::write_text(file, "x");
        return file;
    };
    const auto own = get_document_attachments_root() / "editor";
    const auto saved = pick(own);
    const auto in_preset = pick(own);
    const auto waits_unsaved = pick(own);
    const auto waits_for_team = pick(own);
    const auto forgotten = pick(own);
    const auto forgotten_there = pick(share);
    auto document = invoice("RE-1");
    document["attachments"]["items"]
        = Json::array({{{"filename", "Plan.pdf"}, {"rel_path", saved.string()}}});
    repository_.save_document_snapshot(document);
    keep_picked_files({{"attachments", {{"list", {in_preset.string()}}}}});
    test::write_text(unsaved_document_path(), Json(waits_unsaved.string()).dump());
    test::write_text(unsaved_team_document_path(), Json(waits_for_team.string()).dump());

    clear_picked_files();
    EXPECT_TRUE(std::filesystem::exists(forgotten)) << "he may still save it";

    // Setting the notes back 25 hours takes them past the waiting time.
    for (const auto& note : std::filesystem::directory_iterator(get_sales_root() / "picked_files"))
        std::filesystem::last_write_time(
            note, std::filesystem::file_time_type::clock::now() - std::chrono::hours(25));
    // While the share is away its file cannot be removed, so the note must survive this run for
    // the last one to work.
    const auto away = data_.scratch() / "away";
    std::filesystem::rename(data_.scratch() / "share", away);
    clear_picked_files();
    EXPECT_FALSE(std::filesystem::exists(forgotten.parent_path()));
    for (const auto& file : {saved, in_preset, waits_unsaved, waits_for_team})
        EXPECT_TRUE(std::filesystem::exists(file)) << file;

    std::filesystem::rename(away, data_.scratch() / "share");
    clear_picked_files();
    EXPECT_FALSE(std::filesystem::exists(forgotten_there.parent_path()));
}

}
