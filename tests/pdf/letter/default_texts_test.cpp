/*
 * Plays the part of an editor in which a user changes a document, and checks that the default
 * texts follow each change while the user's own words stay. Every change goes through
 * Editor::change, which edits the form and then lets DefaultTexts compare the place before with
 * the place after.
 */
#include "pdf/letter/default_texts.h"

#include "sales/form/form_texts.h"

#include <gtest/gtest.h>

namespace orvedo::pdf {

namespace {

// The open document after each of these changes.
struct Editor {
    sales::EditorForm form;
    // Computed from form, which therefore has to be declared above it.
    TextPlace place = text_place(form);
    DefaultTexts texts;

    template <class Change>
    void change(Change change)
    {
        change(form);
        // Hands over the old place and stores the new one in a single step, so the next change
        // starts from here.
        texts.fit(form, std::exchange(place, text_place(form)), form.language);
    }
};

}

TEST(DefaultTexts, SayOnTheScreenWhatTheLetterPrints)
{
    Editor editor;
    editor.change([](auto& form) { load_default_texts(form, DocTexts("de"), sales::Texts::replace); });
    const std::string salutation = "Sehr geehrte Damen und Herren,\n\n";
    // These are references into the form, so they show its current texts after every later change.
    const auto& [intro, footer] = std::tie(editor.form.text_intro, editor.form.text_footer);
    EXPECT_EQ(intro, salutation + "vielen Dank für Ihren Auftrag. Wir berechnen Ihnen:");

    editor.change([](auto& form) { form.invoice_variant = "CANCELLATION_INVOICE"; });
    EXPECT_EQ(intro, salutation + "hiermit stornieren wir diese Positionen unserer Rechnung:");
    EXPECT_EQ(footer, "") << "nobody is thanked for an order";
    editor.change([](auto& form) { form.invoice_preceding_number = "RE-7"; });
    editor.change([](auto& form) { form.invoice_preceding_date = "12.3.2026"; });
    EXPECT_EQ(
        intro, salutation + "hiermit stornieren wir diese Positionen der Rechnung RE-7 vom 12.03.2026:");

    editor.change([](auto& form) { form.invoice_variant = "DOWN_PAYMENT"; });
    EXPECT_EQ(intro, salutation + "wie vereinbart berechnen wir Ihnen einen Abschlag:");
    EXPECT_EQ(footer, "Den Abschlag ziehen wir in der Schlussrechnung ab.");
    editor.change([](auto& form) { form.language = "en"; });
    EXPECT_EQ(intro, "Dear Sir or Madam,\n\nAs agreed, we invoice the following progress payment:");
}

TEST(DefaultTexts, LeaveWhatTheUserHasWritten)
{
    Editor editor;
    // Contains the default sentence but is not equal to it, so it counts as the user's own text.
    const std::string own = "Guten Tag,\nvielen Dank für Ihren Auftrag. Wir berechnen Ihnen: alles.";
    editor.change([&](auto& form) { form.text_intro = own; });
    editor.change([](auto& form) { form.invoice_variant = "FINAL_INVOICE"; });
    EXPECT_EQ(editor.form.text_intro, own);
    EXPECT_EQ(editor.form.text_footer, "");
}

}
