#pragma once

#include "ui/widgets/look/code_list.h"

#include <QComboBox>

namespace orvedo::ui {

// A field for one code of a list. While somebody types nothing changes. What stands in it when it is left
// counts if it means a listed code; else the former one returns, and the field says so. A stored code that
// the list lacks stays, marked, until another is chosen. Who clicks into it replaces what stands there.
class CodeBox final : public QComboBox {
    Q_OBJECT
public:
    enum class Shows { code_and_name, code }; // the open list shows both
    explicit CodeBox(CodeList list, Shows shows = Shows::code_and_name, QWidget* parent = nullptr);

    // Another list for the same code.
    void offer(CodeList list);
    // The last entry switches between the usual codes and all of them.
    void add_switch();
    // The chosen one stays in the list, which may need all of them.
    void show_all(bool all);
    bool shows_all() const { return all_; }

    const std::string& code() const { return code_; }
    void show_code(const std::string& code);
    bool is_listed() const { return code_.empty() || list_.code_of(code_).has_value(); }
    // Whether what is typed may become another code yet.
    bool is_begun() const;
    // Before the dialog around it closes. False when the list lacks what was typed: another word may follow.
    bool confirm();
    void showPopup() override;
    // Once: what it has refused since. The hint beside it goes with the next click, and may not have been
    // read.
    QString take_refusal();

signals:
    // By the user.
    void code_chosen();

protected:
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void fill();
    void show_entry();
    void add_entry(const CodeChoice& choice);
    void entry_chosen(int index);
    void take(const std::string& code);
    bool is_left() const;
    QString shown_code() const;
    bool settle();
    QString refusal() const;
    void show_refusal();

    CodeList list_;
    Shows shows_;
    std::string code_;
    bool all_ = false;
    bool has_switch_ = false;
    bool is_clicked_into_ = false;
    std::optional<QString> refused_; // until somebody was told
};

// Of all fields of a form, to be told before anything is made of it.
QStringList take_refusals(const QWidget& form);

}
