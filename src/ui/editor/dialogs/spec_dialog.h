#pragma once

#include <QDialog>

class QImage;
class QLabel;
class QLineEdit;
class QPushButton;

namespace orvedo::ui {

class OpenDocument;
class StatusChip;

// Takes in the picture of a specification, such as a range of cells copied in a spreadsheet. Every change
// takes effect on the open document at once.
class SpecDialog final : public QDialog {
public:
    SpecDialog(OpenDocument& document, QWidget* parent);

private:
    // How messages name the import.
    struct ImageSource {
        QString done; // "importiert"
        QString action; // "Bild-Import"
    };

    void import_clipboard();
    void import_file();
    // Stores it as PNG and tells the user.
    void take_over(const QImage& image, const ImageSource& source);
    void remove_spec();
    void show_status();

    OpenDocument& document_;
    StatusChip* badge_;
    QLineEdit* title_;
    QLabel* status_;
    QLabel* file_;
    QPushButton* remove_;
};

}
