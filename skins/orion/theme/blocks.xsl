<?xml version="1.0" encoding="UTF-8"?>
<!-- Facts and charts: pages of their own, and parts of the start page. They are drawn from a "doc" anywhere in the page, with
     its own texts. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:template name="start">
    <div class="blocks">
      <xsl:for-each select="block">
        <section class="block">
          <h2><xsl:value-of select="@title"/></h2>
          <xsl:variable name="address" select="concat('?func=', @func, '&amp;', @query)"/>
          <xsl:choose>
            <xsl:when test="doc"><xsl:for-each select="doc"><xsl:call-template name="insight"/></xsl:for-each></xsl:when>
            <xsl:otherwise><div data-load="{$address}"><a href="{$address}"><xsl:call-template name="word"><xsl:with-param name="name">ui_show</xsl:with-param></xsl:call-template></a></div></xsl:otherwise>
          </xsl:choose>
        </section>
      </xsl:for-each>
    </div>
  </xsl:template>

  <xsl:template name="insight">
    <div class="insight"><xsl:choose>
      <xsl:when test="reportdata"><xsl:for-each select="reportdata/*"><xsl:call-template name="chart"/></xsl:for-each></xsl:when>
      <xsl:when test="metadata/rowdata/rowgroup"><xsl:call-template name="facts"/></xsl:when>
      <xsl:when test="metadata/coldata"><xsl:call-template name="pairs"/></xsl:when>
      <xsl:otherwise><p class="none"><xsl:call-template name="word"><xsl:with-param name="name">msg_empty</xsl:with-param></xsl:call-template></p></xsl:otherwise>
    </xsl:choose></div>
  </xsl:template>

  <!-- Rows that the description groups; each has its value somewhere in the list. -->
  <xsl:template name="facts">
    <xsl:variable name="doc" select="."/>
    <xsl:for-each select="metadata/rowdata/rowgroup">
      <xsl:if test="count(../rowgroup) &gt; 1"><h3><xsl:value-of select="$doc/messages/msg[@name = current()/@name]"/></h3></xsl:if>
      <dl class="facts">
        <xsl:for-each select="row">
          <xsl:variable name="value" select="$doc/elem/*[name() = current()/@name][1]"/>
          <xsl:variable name="word" select="$doc/messages/msg[@name = current()/@name]"/>
          <!-- "1 / no limit (pcs.)" is "1 / no limit", and "5 / 10 (MiB)" is "5 / 10 MiB". -->
          <xsl:variable name="unit" select="substring-before(substring-after($value, ' ('), ')')"/>
          <xsl:variable name="number" select="substring-before(concat($value, ' ('), ' (')"/>
          <xsl:variable name="bare" select="$unit = $doc/messages/msg[@name = 'unit'] or $unit = $doc/messages/msg[@name = 'mib'] and contains($number, $doc/messages/msg[@name = 'unlimited'])"/>
          <div>
            <dt><xsl:choose>
              <xsl:when test="$value/@func"><a href="?func={$value/@func}"><xsl:value-of select="$word"/></a></xsl:when>
              <xsl:otherwise><xsl:value-of select="$word"/></xsl:otherwise>
            </xsl:choose></dt>
            <dd>
              <xsl:call-template name="amount"><xsl:with-param name="text"><xsl:value-of select="$number"/><xsl:if test="$unit and not($bare)"><xsl:value-of select="concat(' ', $unit)"/></xsl:if></xsl:with-param><xsl:with-param name="color" select="string($value/@color)"/></xsl:call-template>
            </dd>
          </div>
        </xsl:for-each>
      </dl>
    </xsl:for-each>
  </xsl:template>

  <!-- A short list: its first column names the others. -->
  <xsl:template name="pairs">
    <xsl:variable name="doc" select="."/>
    <dl class="facts">
      <xsl:for-each select="elem">
        <xsl:variable name="row" select="."/>
        <div>
          <xsl:for-each select="$doc/metadata/coldata/col">
            <xsl:variable name="value" select="$row/*[name() = current()/@name][1]"/>
            <xsl:variable name="text">
              <xsl:choose>
                <xsl:when test="@type = 'msg'"><xsl:value-of select="$doc/messages/msg[@name = concat(current()/@name, '_', $value)]"/></xsl:when>
                <xsl:otherwise><xsl:value-of select="$value"/></xsl:otherwise>
              </xsl:choose>
            </xsl:variable>
            <xsl:choose>
              <xsl:when test="position() = 1"><dt><xsl:value-of select="$text"/></dt></xsl:when>
              <xsl:otherwise><dd><xsl:call-template name="amount"><xsl:with-param name="text" select="string($text)"/></xsl:call-template></dd></xsl:otherwise>
            </xsl:choose>
          </xsl:for-each>
        </div>
      </xsl:for-each>
    </dl>
  </xsl:template>

  <!-- "USED / TOTAL UNIT" with a bar, and big amounts in a unit that people can read. -->
  <xsl:template name="amount">
    <xsl:param name="text"/>
    <xsl:param name="color"/>
    <xsl:variable name="used" select="number(substring-before($text, ' / '))"/>
    <xsl:variable name="rest" select="concat(substring-after($text, ' / '), ' ')"/>
    <xsl:variable name="total" select="number(substring-before($rest, ' '))"/>
    <xsl:variable name="share" select="100 * $used div $total"/>
    <xsl:choose>
      <xsl:when test="$total &gt;= 10240 and normalize-space(substring-after($rest, ' ')) = 'MiB'"><xsl:value-of select="concat(format-number($used div 1024, '0.0'), ' / ', format-number($total div 1024, '0.0'), ' GiB')"/></xsl:when>
      <xsl:otherwise><xsl:value-of select="$text"/></xsl:otherwise>
    </xsl:choose>
    <xsl:if test="$total &gt; 0">
      <svg viewBox="0 0 100 4" preserveAspectRatio="none" aria-hidden="true">
        <xsl:attribute name="class">bar <xsl:choose><xsl:when test="$color"><xsl:value-of select="$color"/></xsl:when><xsl:when test="$share &gt; 90">red</xsl:when><xsl:when test="$share &gt; 70">yellow</xsl:when><xsl:otherwise>green</xsl:otherwise></xsl:choose></xsl:attribute>
        <rect width="100" height="4"/>
        <rect class="used" height="4"><xsl:attribute name="width"><xsl:choose><xsl:when test="$share &gt; 100">100</xsl:when><xsl:otherwise><xsl:value-of select="round($share)"/></xsl:otherwise></xsl:choose></xsl:attribute></rect>
      </svg>
    </xsl:if>
  </xsl:template>

  <!-- One bar, divided by the values; what is free comes last. -->
  <xsl:template name="chart">
    <xsl:variable name="words" select="../../messages/msg"/>
    <xsl:variable name="total" select="sum(elem/value)"/>
    <figure class="chart">
      <svg viewBox="0 0 1000 20" preserveAspectRatio="none" aria-hidden="true">
        <xsl:for-each select="elem">
          <rect class="part-{@key}" x="{1000 * sum((preceding-sibling::elem | self::*[@key = 'free']/following-sibling::elem)[@key != 'free']/value) div $total}" width="{1000 * value div $total}" height="20"/>
        </xsl:for-each>
      </svg>
      <xsl:choose>
        <xsl:when test="count(elem) = 1 and $words[@name = 'nothing']"><figcaption><xsl:value-of select="$words[@name = 'nothing']"/></figcaption></xsl:when>
        <xsl:otherwise>
          <dl class="facts">
            <!-- Without a limit nothing is counted as free. -->
            <xsl:for-each select="elem[not(@key = 'free' and value = 0)]">
              <xsl:sort select="@key = 'free'"/>
              <div>
                <dt><svg class="dot" viewBox="0 0 10 10" aria-hidden="true"><circle class="part-{@key}" cx="5" cy="5" r="5"/></svg><xsl:value-of select="name"/></dt>
                <dd><xsl:value-of select="concat(format-number(value, '#,##0'), ' ', $words[@name = 'unit'])"/></dd>
              </div>
            </xsl:for-each>
          </dl>
        </xsl:otherwise>
      </xsl:choose>
    </figure>
  </xsl:template>
</xsl:stylesheet>
