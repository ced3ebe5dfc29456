#pragma once

#include <QComboBox>
#include <string>

namespace orvedo::ui {

// The kind of an electronic address. It offers the usual ones first; its last entry switches to the full
// list. The value is the bare code.
class EndpointSchemeBox final : public QComboBox {
public:
    explicit EndpointSchemeBox(QWidget* parent = nullptr);

    // Before a stored code is shown: makes sure that the list has it.
    void offer(const std::string& code);

private:
    enum class List { usual, full };
    void fill(List list);

    List list_ = List::usual;
};

}
