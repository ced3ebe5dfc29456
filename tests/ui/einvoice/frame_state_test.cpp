/*
 * Checks which view the e-invoice area opens with, once from the settings and once from a
 * navigation payload. The state remembers a view for each area as well as the area in front, and
 * view() gives the one that is shown. Names that are not known lead to a default instead of an
 * error.
 */
#include "foundation/json_access.h"
#include "foundation/settings/settings_store.h"
#include "support/app_data.h"
#include "ui/einvoice/frame_state.h"

#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;

TEST(EInvoiceFrame, OpensWhereItWasLeft)
{
    const test::TemporaryAppData data;
    SettingsStore settings(data.scratch() / "settings.json");
    // Nothing is stored yet, so the default is the XRechnung form.
    EXPECT_EQ(load_frame_state(settings).view(), EInvoiceView::xrechnung);

    settings.set_setting("erechnung_subtab", "ZUGFeRD"); // of an older version
    EXPECT_EQ(load_frame_state(settings).view(), EInvoiceView::zugferd);

    EInvoiceFrameState state;
    state.select(EInvoiceView::incoming_zugferd);
    state.select(EInvoiceView::zugferd_validator);
    save_frame_state(settings, state);
    // The whole state has to come back: the validator in front and also the view chosen before it
    // among the received invoices.
    EXPECT_EQ(load_frame_state(settings), state);

    // The validators are still the area in front, so an unknown view falls back to their first one
    // and not to the form.
    settings.set_setting("erechnung.validators_view", "Foo");
    EXPECT_EQ(load_frame_state(settings).view(), EInvoiceView::kosit_validator);
}

TEST(EInvoiceFrame, APayloadNamesAFormOrAReceivedDocument)
{
    const struct {
        const char* area;
        const char* view;
        const char* id;
        EInvoiceView shown;
        EInvoiceView form;
    } cases[] = {
        {"Eingangsrechnungen", "ZUGFeRD", "7", EInvoiceView::incoming_zugferd, EInvoiceView::xrechnung},
        {"", "ZUGFeRD", "", EInvoiceView::zugferd, EInvoiceView::zugferd},
        {"", "Inbox", "4711", EInvoiceView::inbox, EInvoiceView::xrechnung},
        {"", "KoSIT XRechnung", "", EInvoiceView::xrechnung, EInvoiceView::xrechnung},
        {"Validatoren", "", "", EInvoiceView::kosit_validator, EInvoiceView::xrechnung},
        {"Foo", "Foo", "", EInvoiceView::xrechnung, EInvoiceView::xrechnung},
    };
    // "ZUGFeRD" is a received invoice within "Eingangsrechnungen" and the form without an area.
    // views[0] holds the form's own view, which stays XRechnung when the payload names something
    // else.
    for (const auto& [area, view, id, shown, form] : cases) {
        const auto target
            = read_navigation({}, {{"target_outer_tab", area}, {"target_subtab", view}, {"doc_id", id}});
        EXPECT_EQ(target.state.view(), shown) << area << "/" << view;
        EXPECT_EQ(target.state.views[0], form) << area << "/" << view;
        EXPECT_EQ(target.incoming_id, id);
    }
}
