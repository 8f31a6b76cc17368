<?xml version="1.0" encoding="UTF-8"?>
<!-- Words and notices. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform" xmlns:axo="http://panvera/xslt"
    exclude-result-prefixes="axo">
  <xsl:key name="msg" match="/doc/messages/msg" use="@name"/>
  <xsl:key name="ui" match="/doc/menuwords/msg" use="@name"/>

  <!-- A text of this page, or one that all pages share. -->
  <xsl:template name="word">
    <xsl:param name="name"/>
    <xsl:param name="otherwise"/>
    <xsl:choose>
      <xsl:when test="key('msg', $name)"><xsl:value-of select="key('msg', $name)[1]"/></xsl:when>
      <xsl:when test="key('ui', $name)"><xsl:value-of select="key('ui', $name)[1]"/></xsl:when>
      <xsl:otherwise><xsl:value-of select="$otherwise"/></xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <!-- A browser that translates the page would call the database "shop" by another name, and write "v=spf1 ein mx". -->
  <xsl:template name="no-words">
    <xsl:param name="text"/>
    <xsl:if test="not(contains($text, ' ')) or translate($text, '=/@', '') != $text"><xsl:attribute name="translate">no</xsl:attribute></xsl:if>
  </xsl:template>

  <xsl:template name="title">
    <xsl:variable name="field" select="metadata/form/@title"/>
    <xsl:variable name="whole" select="string(*[name() = $field][1] | tparams/elid[$field = 'elid'])"/>
    <!-- It can be thousands of names. -->
    <xsl:variable name="subject"><xsl:choose>
      <xsl:when test="string-length($whole) &gt; 200">
        <xsl:variable name="rest" select="substring($whole, 161)"/>
        <xsl:variable name="more" select="string-length($rest) - string-length(translate($rest, ',', ''))"/>
        <xsl:value-of select="concat(substring($whole, 1, 160), '…')"/>
        <xsl:if test="$more &gt; 0"><xsl:value-of select="concat(' + ', $more)"/></xsl:if>
      </xsl:when>
      <xsl:otherwise><xsl:value-of select="$whole"/></xsl:otherwise>
    </xsl:choose></xsl:variable>
    <xsl:choose>
      <xsl:when test="confirm/@text"><xsl:call-template name="word"><xsl:with-param name="name">ui_confirm</xsl:with-param></xsl:call-template></xsl:when>
      <xsl:when test="error[not(starts-with(@type, 'notconfigured'))] and not(metadata)"><xsl:call-template name="word"><xsl:with-param name="name">ui_failed</xsl:with-param></xsl:call-template></xsl:when>
      <xsl:when test="$field and not(string(tparams/elid)) and key('msg', 'title_new')"><xsl:value-of select="key('msg', 'title_new')[1]"/></xsl:when>
      <xsl:when test="key('msg', 'title')"><xsl:value-of select="axo:replace(axo:replace(axo:replace(string(key('msg', 'title')[1]), concat('__', $field, '__'), string($subject)), '__title__', string($subject)), '__plname__', string(plname))"/></xsl:when>
      <xsl:when test="key('msg', 'wizard_title')"><xsl:value-of select="key('msg', 'wizard_title')[1]"/></xsl:when>
      <xsl:otherwise><xsl:call-template name="word"><xsl:with-param name="name" select="concat('menu_', @func)"/><xsl:with-param name="otherwise">Panvera</xsl:with-param></xsl:call-template></xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <!-- From the top down to where the page is; each step leads there. -->
  <xsl:template name="way">
    <p class="subject">
      <xsl:for-each select="breadcrumb/elem">
        <xsl:variable name="params"><xsl:for-each select="param"><xsl:value-of select="concat('&amp;', @name, '=', axo:escapeurl(string(.)))"/></xsl:for-each></xsl:variable>
        <a href="?func={@func}{$params}"><xsl:value-of select="@name"/></a><xsl:text> </xsl:text>
      </xsl:for-each>
    </p>
  </xsl:template>

  <!-- What went wrong. A long value in front would hide the reason. -->
  <xsl:template name="reason">
    <xsl:variable name="text" select="string(/doc/error/msg[last()])"/>
    <xsl:variable name="value" select="string(/doc/error/param[@name = 'value'])"/>
    <xsl:choose>
      <xsl:when test="string-length($value) &gt; 100"><xsl:value-of select="axo:replace($text, $value, concat(substring($value, 1, 60), '…'))"/></xsl:when>
      <xsl:otherwise><xsl:value-of select="$text"/></xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <xsl:template name="notices">
    <xsl:for-each select="banner">
      <div>
        <xsl:attribute name="class">
          <xsl:text>notice </xsl:text>
          <xsl:choose>
            <xsl:when test="@status = 1">bad</xsl:when>
            <xsl:when test="@status = 2">warn</xsl:when>
            <xsl:otherwise>good</xsl:otherwise>
          </xsl:choose>
        </xsl:attribute>
        <xsl:attribute name="role"><xsl:choose><xsl:when test="@status = 1">alert</xsl:when><xsl:otherwise>status</xsl:otherwise></xsl:choose></xsl:attribute>
        <xsl:choose>
          <xsl:when test="@infotype = 'func' or @infotype = 'formfunc'"><a href="?func={@info}"><xsl:value-of select="@text"/></a></xsl:when>
          <xsl:otherwise><xsl:value-of select="@text"/></xsl:otherwise>
        </xsl:choose>
        <xsl:if test="@dismiss = 'yes' or @status = 2 and not(starts-with(@id, 'recordlimit'))">
          <form method="post" class="dismiss">
            <input type="hidden" name="id" value="{@id}"/>
            <button name="func" value="dismiss"><xsl:call-template name="word"><xsl:with-param name="name">ui_dismiss</xsl:with-param></xsl:call-template></button>
          </form>
        </xsl:if>
      </div>
    </xsl:for-each>
    <!-- Nothing has failed: something has to be set up first. -->
    <xsl:if test="starts-with(error/@type, 'notconfigured')"><p class="empty"><xsl:call-template name="reason"/><xsl:text> </xsl:text>
      <!-- Another panel's answer leads nowhere here. -->
      <xsl:if test="not(error/@external)"><a href="?func={error/param[@name = 'func']}&amp;{error/param[@name = 'params']}"><xsl:call-template name="word"><xsl:with-param name="name">ui_setup</xsl:with-param></xsl:call-template></a></xsl:if>
    </p></xsl:if>
    <!-- What is wrong with a field is said there. -->
    <xsl:if test="error[not(starts-with(@type, 'notconfigured'))] and not(metadata/form//field/*[@name = /doc/error/@object and not(@type = 'hidden')])"><p class="notice bad" role="alert"><xsl:call-template name="reason"/></p></xsl:if>
  </xsl:template>
</xsl:stylesheet>
