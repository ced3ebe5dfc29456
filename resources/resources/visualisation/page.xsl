<?xml version="1.0" encoding="UTF-8"?>
<!-- Draws an invoice in one run: the first official style sheet writes it in the common form, the second one
     shows that form. -->
<xsl:stylesheet version="3.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"
    xmlns:map="http://www.w3.org/2005/xpath-functions/map"
    xmlns:xr="urn:ce.eu:en16931:2017:xoev-de:kosit:standard:xrechnung-1" exclude-result-prefixes="map xr">
  <xsl:param name="common-form"/>
  <xsl:param name="view"/>
  <xsl:param name="lang" select="'de'"/>
  <xsl:variable name="parameters" select="map{QName('', 'lang'): $lang}"/>

  <xsl:template match="/">
    <xsl:variable name="invoice" select="transform(map{'stylesheet-location': $common-form,
        'source-node': /, 'stylesheet-params': $parameters})?output"/>
    <xsl:variable name="safe"><xsl:apply-templates select="$invoice" mode="safe"/></xsl:variable>
    <xsl:sequence select="transform(map{'stylesheet-location': $view, 'source-node': $safe,
        'stylesheet-params': $parameters})?output"/>
  </xsl:template>

  <!-- The official page puts these texts into scripts and links. -->
  <xsl:mode name="safe" on-no-match="shallow-copy"/>
  <xsl:template match="xr:Attached_document/@filename | xr:Attached_document/@mime_code" mode="safe">
    <xsl:attribute name="{name()}" select="replace(., '[^A-Za-z0-9._/-]', '_')"/>
  </xsl:template>
  <xsl:template match="xr:Supporting_document_reference/text()" mode="safe">
    <xsl:value-of select="replace(., '[^\p{L}\p{N} ._/-]', '_')"/>
  </xsl:template>
  <xsl:template match="xr:External_document_location[not(matches(normalize-space(.), '^https?://', 'i'))]"
      mode="safe"/>
</xsl:stylesheet>
