#pragma once

#include "exports/runs/history.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/latest_read.h"

#include <QDialog>
#include <QFrame>

namespace orvedo::ui {

class DocumentListView;

// The latest exports of every kind, with their files.
class HistoryCard final : public QFrame {
    Q_OBJECT

public:
    explicit HistoryCard(AppContext& app, QWidget* parent = nullptr);

    // Reads on a worker: the history looks into many files.
    void refresh();

private:
    using Finder = std::filesystem::path (*)(const exports::ExportRun& run);
    void open_file(Finder find, const QString& nothing_there);

    AppContext& app_;
    DocumentListView* list_;
    std::vector<exports::ExportRun> runs_;
    LatestRead reader_;
};

// The same list at full length.
class ExportHistoryDialog final : public QDialog {
    Q_OBJECT

public:
    ExportHistoryDialog(AppContext& app, QWidget* parent);

private:
    std::filesystem::path selected_file(bool technical) const;
    void open_selected(bool technical, const QString& nothing_there);
    void open_folder();

    DocumentListView* list_;
    std::vector<exports::ExportRun> runs_;
    LatestRead reader_;
};

}
