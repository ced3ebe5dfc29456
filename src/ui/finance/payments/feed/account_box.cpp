/*
 * Holds the bank accounts as entries that carry their id as item data, so a choice is read from
 * the current entry, not from its text. show_accounts() fills the list anew and picks the chosen
 * account. For a jump, set_choice_aside() swaps the user's account for ALL_ACCOUNTS, and
 * take_choice_back() undoes that.
 */
#include "ui/finance/payments/feed/account_box.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QSignalBlocker>

namespace orvedo::ui {

namespace {

constexpr const char* ACCOUNT = "account";

}

AccountBox::AccountBox(QWidget* parent) : QComboBox(parent)
{
    setObjectName("bank_account");
    setAccessibleName("Bankprofil");
    setMinimumWidth(110); // in a small window
    set_place(this, Place::bar);
    addItem("Lade Profile...");
}

void AccountBox::show_accounts(const AccountChoice& choice)
{
    const QSignalBlocker quiet(this);
    clear();
    for (const auto& account : choice.accounts)
        addItem(to_qt(account.name), QVariant::fromValue(account.id));
    if (choice.accounts.empty())
        addItem("Kein Profil");
    choose(choice.chosen);
}

void AccountBox::choose(long long account)
{
    const QSignalBlocker quiet(this);
    // An id that is not listed gives -1, which becomes 0, the first entry.
    setCurrentIndex(std::max(0, findData(QVariant::fromValue(account))));
}

void AccountBox::set_choice_aside()
{
    // Must be read before choose() replaces it.
    const auto own = account();
    if (findData(QVariant::fromValue(ALL_ACCOUNTS)) < 0)
        addItem("Alle Konten", QVariant::fromValue(ALL_ACCOUNTS));
    choose(ALL_ACCOUNTS);
    own_.set_aside({{ACCOUNT, own}}, {{ACCOUNT, ALL_ACCOUNTS}});
}

void AccountBox::take_choice_back()
{
    if (own_.are_aside())
        choose(own_.take_back({{ACCOUNT, account()}})[ACCOUNT].get<long long>());
}

QSize AccountBox::sizeHint() const
{
    return {200, QComboBox::sizeHint().height()};
}

long long AccountBox::account() const
{
    // An entry without an id, such as "Kein Profil", gives 0.
    return currentData().toLongLong();
}

}
