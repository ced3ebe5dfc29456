/*
 * Declares a widget that lists linked documents and reports a click through a callback.
 */
#pragma once

#include "sales/document/document_records.h"

#include <QWidget>
#include <functional>
#include <vector>

class QVBoxLayout;

namespace orvedo::ui {

// The documents that belong to the selected one; each leads there.
class LinksView final : public QWidget {
public:
    using Open = std::function<void(const std::string& doc_type, const std::string& doc_id)>;

    LinksView(const QString& empty_text, Open open, QWidget* parent = nullptr);

    // Replaces whatever was shown before; an empty list brings up empty_text_.
    void show_links(const std::vector<sales::LinkedDocument>& links);

private:
    void add(const sales::LinkedDocument& link);
    void add_text(const QString& text);

    QString empty_text_;
    Open open_;
    // The layout of this widget, emptied and refilled by show_links().
    QVBoxLayout* rows_;
};

}
