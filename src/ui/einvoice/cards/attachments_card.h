#pragma once

#include "ui/einvoice/cards/form_section.h"

class QGridLayout;

namespace orvedo::ui {

// Section 10: files that the XML contains and web addresses that it names. They are attachments of the
// document; its other attachments are only listed here.
class AttachmentsCard final : public Card {
public:
    explicit AttachmentsCard(const FormSection& section);

    void show_record();
    void set_editable(bool editable);

private:
    void add_file();
    void add_address();
    void replace_file(size_t index);
    void remove(size_t index);
    void add_row(size_t index, const Json& item);
    QWidget* make_source(size_t index, const Json& item);
    QWidget* make_text(size_t index, const char* key, const QString& placeholder);
    std::optional<Json> choose_file();
    void changed();

    FormSection section_;
    QPushButton* add_file_;
    QPushButton* add_address_;
    QWidget* list_;
    QGridLayout* grid_;
    QLabel* others_;
    Json shown_;
};

}
