/*
 * An editable combo box that holds either a short or a full list of schemes, with the bare code as
 * the data of each entry. Choosing a switching entry refills the box instead of giving a value.
 */
#include "ui/widgets/dialogs/endpoint_scheme_box.h"

#include "ui/widgets/dialogs/party_tables.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QSignalBlocker>
#include <algorithm>

namespace orvedo::ui {

namespace {

bool is_toggle(const std::string& entry)
{
    return entry == EAS_TOGGLE_MORE || entry == EAS_TOGGLE_LESS;
}

}

EndpointSchemeBox::EndpointSchemeBox(QWidget* parent) : QComboBox(parent)
{
    setEditable(true);
    setInsertPolicy(QComboBox::NoInsert);
    setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    fill(List::usual);
    connect(this, &QComboBox::activated, this, guarded("endpoint_scheme", [this](int index) {
        const auto entry = from_qt(itemText(index));
        if (!is_toggle(entry))
            return;
        fill(entry == EAS_TOGGLE_MORE ? List::full : List::usual);
        // Choosing the entry has closed the popup, so it is opened again with the other list.
        showPopup();
    }));
}

void EndpointSchemeBox::offer(const std::string& code)
{
    // An empty code needs no larger list.
    if (list_ == List::usual && !code.empty() && findData(to_qt(code)) < 0)
        fill(List::full);
}

void EndpointSchemeBox::fill(List list)
{
    // Listeners must not take the clearing and refilling for a change of the value.
    const QSignalBlocker blocker(this);
    const auto& choices = eas_choices();
    list_ = list;
    clear();
    // The switching entries stand for no code, like the empty one.
    for (const auto& entry : list == List::full ? choices.full_list : choices.short_list)
        addItem(to_qt(entry), is_toggle(entry) ? QString("") : to_qt(extract_scheme_code(entry)));
    // The former selection is lost, so offer() has to come before the code is set.
    setCurrentIndex(0);
}

}
