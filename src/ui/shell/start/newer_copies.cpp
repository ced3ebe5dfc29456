#include "ui/widgets/dialogs/newer_copies.h"

#include "foundation/text.h"
#include "sales/document/document_ids.h"
#include "sales/store/document_copies.h"
#include "sales/store/lost_database.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

constexpr size_t NAMED = 8;

std::string numbers_of(const std::vector<Json>& copies)
{
    std::vector<std::string> numbers;
    for (const auto& copy : copies)
        if (numbers.size() < NAMED)
            numbers.push_back(sales::snapshot_primary_id(copy));
    const auto others = copies.size() - numbers.size();
    return join(numbers, ", ") + (others > 0 ? fmt::format(" und {} weitere", others) : std::string());
}

void take_over(QWidget* window, sales::SalesRepository& repository, std::vector<Json> copies)
{
    const auto count = copies.size();
    std::vector<std::string> refused;
    run_with_progress(window, "Dokumente werden übernommen …",
        [&] { refused = sales::take_over_copies(repository, std::move(copies)); });
    if (refused.empty())
        notify_info("Dokumente übernommen", "Die Datenbank ist wieder auf dem neuesten Stand.", window);
    else
        notify_warning("Dokumente übernommen",
            QString("%1 von %2 Dokumenten wurden übernommen, diese nicht:\n\n%3")
                .arg(count - refused.size())
                .arg(count)
                .arg(to_qt(join(refused, "\n"))),
            window);
}

}

bool offer_newer_copies(QWidget* window, sales::SalesRepository& repository)
{
    if (!sales::may_have_newer_copies(repository))
        return false;
    std::vector<Json> copies;
    run_with_progress(
        window, "Dokumente werden verglichen …", [&] { copies = sales::find_newer_copies(repository); });
    const auto answer = copies.empty()
        ? Answer::no
        : notify_question("Neuere Dokumente gefunden",
            "Die Datenbank ist nicht die vom letzten Start, etwa weil eine Datensicherung wiederhergestellt "
            "wurde. Im Datenordner liegen Dokumente in einer neueren Fassung:\n\n"
                + to_qt(numbers_of(copies)) + "\n\nSollen sie in die Datenbank übernommen werden?",
            window, {.yes = "Übernehmen", .no = "Datenbank so lassen", .cancel = "Später"});
    if (answer == Answer::cancel)
        return false;
    if (answer == Answer::yes)
        take_over(window, repository, std::move(copies));
    sales::bind_to_copies(repository);
    return answer == Answer::yes;
}

}
