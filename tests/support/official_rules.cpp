/*
 * Checks invoices against rule style sheets by running Saxon once in a child process. The paths of
 * files and rules go to a small style sheet as lists joined with "|"; it applies each rule sheet
 * to each file and prints one line per error, with the file, a tab and the message. Warnings and
 * rules lowered by the matching scenario are left out there. The lines are then sorted back to the
 * paths of the caller.
 */
#include "support/official_rules.h"

#include "foundation/text.h"
#include "platform/process.h"
#include "support/app_data.h"

#include <stdexcept>

namespace orvedo::test {

namespace {

namespace fs = std::filesystem;

constexpr const char* SAXON = "/usr/share/java/Saxon-HE.jar";
constexpr const char* RESOLVER = "/usr/share/java/xml-resolver.jar";

// Runs all rules over all files. A scenario names the specification of a file and the rules it lowers.
constexpr const char* RUNNER
    = R"xsl(<xsl:stylesheet version="3.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"
    xmlns:svrl="http://purl.oclc.org/dsdl/svrl" xmlns:map="http://www.w3.org/2005/xpath-functions/map"
    xmlns:s="http://www.xoev.de/de/validator/framework/1/scenarios">
  <xsl:output method="text"/>
  <xsl:param name="files"/>
  <xsl:param name="rules"/>
  <xsl:param name="scenarios"/>
  <xsl:template name="xsl:initial-template">
    <xsl:for-each select="tokenize($rules, '\|')">
      <xsl:variable name="sheet" select="."/>
      <xsl:for-each select="tokenize($files, '\|')">
        <xsl:variable name="file" select="."/>
        <xsl:variable name="invoice" select="doc($file)"/>
        <xsl:variable name="id" select="string(($invoice/*/*:CustomizationID, $invoice//*:GuidelineSpecifiedDocumentContextParameter/*:ID)[1])"/>
        <xsl:variable name="lowered" select="if ($scenarios) then doc($scenarios)//s:scenario[contains(s:match, concat('''', $id, ''''))]//s:customLevel[@level != 'error']/tokenize(., '\s+') else ()"/>
        <xsl:variable name="report" select="transform(map{'stylesheet-location': $sheet, 'source-node': $invoice})?output"/>
        <xsl:for-each select="$report//(svrl:failed-assert | svrl:successful-report)[not(@flag = ('warning', 'information')) and not(@role = ('warning', 'information'))]">
          <xsl:variable name="text" select="normalize-space(svrl:text)"/>
          <xsl:variable name="rule" select="if (starts-with($text, '[')) then substring-before(substring($text, 2), ']') else string(@id)"/>
          <xsl:if test="not($rule = $lowered)">
            <xsl:value-of select="concat($file, '&#9;', $text, '&#10;')"/>
          </xsl:if>
        </xsl:for-each>
      </xsl:for-each>
    </xsl:for-each>
  </xsl:template>
</xsl:stylesheet>)xsl";

// Only spaces are encoded, and errors() turns just these back. A path must not contain "|", since
// the style sheet splits the list there.
std::string to_uris(const std::vector<fs::path>& paths)
{
    std::vector<std::string> uris;
    for (const auto& path : paths)
        uris.push_back("file:" + replace_all(path.string(), " ", "%20"));
    return join(uris, "|");
}

}

OfficialRules::OfficialRules(std::vector<fs::path> style_sheets, fs::path scenarios)
    : style_sheets_(std::move(style_sheets)), scenarios_(std::move(scenarios))
{
}

bool OfficialRules::can_run()
{
    return platform::find_program("java") && fs::exists(SAXON);
}

// The list must hold at least one file. A file without errors has no entry in the result, so look
// it up with find or count rather than at().
std::map<fs::path, std::vector<std::string>> OfficialRules::errors(const std::vector<fs::path>& files) const
{
    // Written beside the first file, so that folder must be writable.
    const auto runner = files.front().parent_path() / "official_rules.xsl";
    write_text(runner, RUNNER);
    // "-it" without a name starts at xsl:initial-template, so the run needs no source document;
    // everything comes in as parameters.
    const auto run = platform::run_child(
        {.arguments = {"java", "-Xss8m", "-XX:TieredStopAtLevel=1", "-cp",
             std::string(SAXON) + ":" + RESOLVER, "net.sf.saxon.Transform", "-it", "-xsl:" + runner.string(),
             "files=" + to_uris(files), "rules=" + to_uris(style_sheets_),
             "scenarios=" + (scenarios_.empty() ? "" : to_uris({scenarios_}))}});
    // Broken rules are ordinary output and do not end up here, only a run that could not start or
    // failed.
    if (!run.succeeded())
        throw std::runtime_error("Saxon: " + run.start_error + run.errors);

    // From "file:/t/a%20b.xml", a tab and "[BR-1] x" the five characters of "file:" are cut, which
    // gives the key "/t/a b.xml" and the message "[BR-1] x". The style sheet normalizes the spaces
    // in a message, so it holds no tab or line break of its own.
    std::map<fs::path, std::vector<std::string>> found;
    for (const auto& line : split(run.output, "\n"))
        if (const auto tab = line.find('\t'); tab != std::string::npos)
            found[replace_all(line.substr(5, tab - 5), "%20", " ")].push_back(line.substr(tab + 1));
    return found;
}

}
