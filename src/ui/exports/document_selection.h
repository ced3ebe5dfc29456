#pragma once

#include "sales/worth/archive_row.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/latest_read.h"

#include <QFrame>

class QComboBox;
class QLineEdit;
class QPushButton;

namespace orvedo::ui {

class DocumentListView;

// The list from which documents are picked for an export. It is folded away at first.
class DocumentSelection final : public QFrame {
    Q_OBJECT

public:
    explicit DocumentSelection(AppContext& app, QWidget* parent = nullptr);

    std::function<void(const QString& text)> on_status;

    void reload();
    void fold(bool away);

    // "INVOICE" and the like; empty for all.
    std::string doc_type() const;
    // As the controls say.
    sales::ArchiveFilter filter() const;
    // The same in words: "Jahr 2026, Status Final"; empty for all documents.
    QString scope() const;

signals:
    void export_wanted(const std::string& doc_type, const std::vector<std::string>& ids);

private:
    QLayout* build_head();
    QLayout* build_filters();
    QLayout* build_buttons();
    void show_years(const std::vector<std::string>& years);
    void export_selected();

    AppContext& app_;
    QWidget* body_;
    QPushButton* toggle_;
    QComboBox* type_;
    QComboBox* year_;
    QComboBox* status_;
    QLineEdit* search_;
    DocumentListView* list_;
    LatestRead reader_;
};

}
