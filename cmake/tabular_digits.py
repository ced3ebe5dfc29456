"""Copies Inter with digits of equal width, so that amounts line up: tabular_digits.py SOURCE TARGET

Qt 6.4 cannot switch on the font feature "tnum". The copy maps the digits straight to the glyphs that the feature
would choose, and carries a family name of its own.
"""
import sys

from fontTools.ttLib import TTFont

FAMILY = "Inter Tabular"


def tabular_glyphs(font):
    table = font["GSUB"].table
    lookups = {index for record in table.FeatureList.FeatureRecord if record.FeatureTag == "tnum"
               for index in record.Feature.LookupListIndex}
    glyphs = {}
    for index in lookups:
        for subtable in table.LookupList.Lookup[index].SubTable:
            subtable = getattr(subtable, "ExtSubTable", subtable)
            glyphs.update(getattr(subtable, "mapping", {}))
    return glyphs


def main(source, target):
    font = TTFont(source)
    glyphs = tabular_glyphs(font)
    for cmap in font["cmap"].tables:
        for digit in range(ord("0"), ord("9") + 1):
            if digit in cmap.cmap:
                cmap.cmap[digit] = glyphs.get(cmap.cmap[digit], cmap.cmap[digit])
    for record in font["name"].names:
        if record.nameID in (1, 4, 16):
            record.string = record.toUnicode().replace("Inter", FAMILY, 1)
        elif record.nameID in (3, 6):
            record.string = record.toUnicode().replace("Inter", FAMILY.replace(" ", ""), 1)
    if "CFF " in font:
        cff = font["CFF "].cff
        cff.fontNames = [FAMILY.replace(" ", "") + "-" + source.rsplit("-", 1)[-1].split(".")[0]]
    font.save(target)


if __name__ == "__main__":
    main(*sys.argv[1:])
