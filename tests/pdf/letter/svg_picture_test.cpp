/*
 * Checks that an SVG loses references to anything outside itself but keeps its shapes, inner links
 * and embedded data, and that a DOCTYPE with an external entity is refused.
 */
#include "pdf/letter/svg_picture.h"

#include "foundation/files/xml.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::HasSubstr;
using testing::Not;

TEST(SvgPicture, KeepsOnlyWhatItBringsItself)
{
    // The svg delimiter is needed because the text itself contains )". In CSS, u\72l is another
    // spelling of url.
    const auto svg = self_contained_svg(R"svg(<?xml-stylesheet href="file:///secret.css"?>
<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink">
  <style>@import url("file:///secret.css");</style><style>.a { fill: url(#shade) }</style>
  <image xlink:href="file:///secret.png"/><image href="data:image/png;base64,AAAA"/>
  <use href="#leaf"/><path fill="url(http://secret.example/#x)" d="M0 0"/>
  <path style="fill:u\72l(secret)" d="M1 1"/>
</svg>)svg");
    EXPECT_THAT(svg, Not(HasSubstr("secret")));
    for (const auto* own : {"data:image/png;base64,AAAA", "#leaf", "url(#shade)", "M0 0", "M1 1"})
        EXPECT_THAT(svg, HasSubstr(own));
    EXPECT_THROW(
        self_contained_svg("<!DOCTYPE svg [<!ENTITY a SYSTEM 'file:///secret'>]><svg>&a;</svg>"), XmlError);
}

}
