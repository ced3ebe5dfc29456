#pragma once

#include "einvoice/model/finding.h"

#include <QTableWidget>

namespace orvedo::ui {

// What a check objects to, one row a finding: how bad, which rule, where, and what to do. Rows are as high as
// their texts.
class FindingsList final : public QTableWidget {
public:
    explicit FindingsList(QWidget* parent = nullptr);

    // The first ones, and how many there are more. Without any finding `otherwise` stands in their place.
    void show_findings(const einvoice::Findings& all, const QString& otherwise = {});

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QString otherwise_;
};

// "…/InvoiceLine[2]/Price" for a long path into an XML file: element names without namespaces. Any other
// place stays as it is.
std::string short_place(const std::string& place);
// The same with the line, where it is known: "/Invoice/ID, Zeile 12, Spalte 5".
std::string place_of(const einvoice::Finding& finding);

}
