#pragma once

#include "ui/contracts/open_document.h"

#include <QString>

namespace orvedo::ui {

// The document editor as other tabs know it: the open document, and what the editor does with it.
class DocumentEditorAccess {
public:
    virtual ~DocumentEditorAccess() = default;

    virtual OpenDocument& document() = 0;

    // Discards what is open: ask `confirm_discard_if_needed` first.
    virtual void new_document(const QString& doc_type) = 0;
    virtual bool open_snapshot(const Json& snapshot) = 0;
    // A document made from another one: it gets the default texts of its type and the next number, and is not
    // stored yet.
    virtual bool open_draft(const Json& snapshot) = 0;
    // A document that was never stored but is complete, with its own number and texts: it has to be saved.
    virtual bool open_copy(const Json& snapshot) = 0;
    // The stored customer of that number becomes the buyer of the open document. False when there is none.
    virtual bool choose_customer(const QString& customer_number) = 0;
    // The user's save, with its questions and messages. True when the document is stored.
    virtual bool save() = 0;
    virtual void generate_pdf() = 0;
    // Asks by itself whether to save, discard or stay.
    virtual void close_document() = 0;
    // Asks nothing: the user has given it up, or it is stored in a database that he leaves.
    virtual void drop_document() = 0;
    virtual void add_position() = 0;
    // The PDF language changed: texts that are still the defaults follow it.
    virtual void reload_default_texts() = 0;
    // The program ends while the document cannot be stored: it waits on this PC, and the next start offers it
    // again. Answers why it cannot be kept; empty when it is.
    virtual std::string keep_for_next_start() = 0;
};

}
