<?xml version="1.0" encoding="UTF-8"?>
<!-- Draws one reply as a page. All that comes from the reply is text: nothing here may disable its escaping. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="parts.xsl"/>
  <xsl:import href="list.xsl"/>
  <xsl:import href="form.xsl"/>
  <xsl:import href="blocks.xsl"/>
  <xsl:output method="html" encoding="UTF-8" doctype-system="about:legacy-compat" indent="no"/>

  <xsl:template match="/doc">
    <html lang="{@lang}">
      <head>
        <meta charset="UTF-8"/>
        <meta name="viewport" content="width=device-width, initial-scale=1"/>
        <xsl:if test="metadata/@autoupdate"><noscript><meta http-equiv="refresh" content="{metadata/@autoupdate};url={pages/@href}"/></noscript></xsl:if>
        <title><xsl:call-template name="title"/> – Panvera</title>
        <link rel="stylesheet" href="/manimg/orion/style.css?{@made}"/>
        <link rel="icon" href="/manimg/orion/icon.svg" type="image/svg+xml"/>
        <script src="/manimg/orion/panel.js?{@made}" defer="defer"/>
        <!-- Without JavaScript nothing wakes the page. So it loads itself again, and then no other site has led here. -->
        <xsl:if test="@led"><noscript><meta http-equiv="refresh" content="1"/></noscript></xsl:if>
      </head>
      <xsl:choose>
        <xsl:when test="mainmenu"><xsl:call-template name="panel"/></xsl:when>
        <xsl:otherwise><xsl:call-template name="door"/></xsl:otherwise>
      </xsl:choose>
    </html>
  </xsl:template>

  <!-- Nobody is logged in yet, or not quite. -->
  <xsl:template name="door">
    <body class="door">
      <main>
        <h1 class="brand"><img src="/manimg/orion/icon.svg" alt=""/>Panvera</h1>
        <xsl:call-template name="notices"/>
        <xsl:call-template name="content"/>
        <!-- Without the device one gets no further, but back to the login. -->
        <xsl:if test="@func = 'totp.confirm'">
          <form method="post"><button name="func" value="logout"><xsl:call-template name="word"><xsl:with-param name="name">msg_cancel</xsl:with-param></xsl:call-template></button></form>
        </xsl:if>
      </main>
    </body>
  </xsl:template>

  <xsl:template name="panel">
    <body>
      <a class="skip" href="#content"><xsl:call-template name="word"><xsl:with-param name="name">ui_skip</xsl:with-param></xsl:call-template></a>
      <header>
        <a class="brand" href="?func=desktop"><img src="/manimg/orion/icon.svg" alt=""/>Panvera</a>
        <button type="button" class="menu-button" aria-controls="menu" aria-expanded="false">
          <xsl:call-template name="word"><xsl:with-param name="name">ui_menu</xsl:with-param></xsl:call-template>
        </button>
        <xsl:if test="@globalindex">
          <form class="search" role="search">
            <xsl:variable name="word"><xsl:call-template name="word"><xsl:with-param name="name">ui_search</xsl:with-param></xsl:call-template></xsl:variable>
            <input type="hidden" name="func" value="globalindex"/>
            <input type="search" name="elid" placeholder="{$word}" aria-label="{$word}" required="required"/>
          </form>
        </xsl:if>
        <div class="who">
          <a href="?func=usrparam"><xsl:if test="caller/@real != caller/@name"><xsl:attribute name="class">other</xsl:attribute></xsl:if><xsl:value-of select="caller/@name"/></a>
          <xsl:if test="caller/@real != caller/@name">
            <form method="post"><button name="func" value="chlevel"><xsl:call-template name="word"><xsl:with-param name="name">ui_return</xsl:with-param></xsl:call-template></button></form>
          </xsl:if>
          <form method="post"><button name="func" value="logout"><xsl:call-template name="word"><xsl:with-param name="name">ui_logout</xsl:with-param></xsl:call-template></button></form>
        </div>
      </header>
      <nav id="menu">
        <!-- A page with an entry of its own, or the list to which it belongs. -->
        <xsl:variable name="own" select="mainmenu/node/node/@name = @func"/>
        <xsl:variable name="here" select="string(@list[string(.)][not($own)] | @func[$own or not(string(../@list))])"/>
        <xsl:variable name="known" select="mainmenu/node/node/@name = $here"/>
        <xsl:for-each select="mainmenu/node">
          <section>
            <h2><xsl:call-template name="menu-word"/></h2>
            <ul>
              <xsl:for-each select="node">
                <li>
                  <a href="?func={@name}">
                    <xsl:if test="@name = $here or not($known) and starts-with($here, concat(@name, '.')) and not(../node[starts-with($here, concat(@name, '.')) and starts-with(@name, concat(current()/@name, '.'))])"><xsl:attribute name="aria-current">page</xsl:attribute></xsl:if>
                    <xsl:if test="@host"><xsl:attribute name="target">_blank</xsl:attribute></xsl:if>
                    <xsl:call-template name="menu-word"/>
                  </a>
                </li>
              </xsl:for-each>
            </ul>
          </section>
        </xsl:for-each>
      </nav>
      <main id="content">
        <xsl:if test="@led"><xsl:attribute name="inert">inert</xsl:attribute></xsl:if>
        <xsl:variable name="title"><xsl:call-template name="title"/></xsl:variable>
        <h1><xsl:value-of select="$title"/></h1>
        <!-- Whose list it is, if that is more than a number. Groups have a "#" before their names. -->
        <xsl:variable name="owner" select="(plname | (plid | tparams/elid[/doc/metadata/@type = 'list'])[not(/doc/plname) and string(number(.)) = 'NaN'])[string(.)]"/>
        <xsl:variable name="subject" select="$owner[not(contains($title, .))][last()]"/>
        <xsl:if test="breadcrumb"><xsl:call-template name="way"/></xsl:if>
        <xsl:if test="$subject and not(breadcrumb)"><p class="subject"><xsl:value-of select="substring($subject, 1 + starts-with($subject, '#'))"/></p></xsl:if>
        <xsl:if test="about"><p class="subject"><xsl:value-of select="about"/></p></xsl:if>
        <xsl:call-template name="notices"/>
        <xsl:call-template name="content"/>
      </main>
      <!-- The question before an operation; the script fills it in. -->
      <dialog class="ask" aria-labelledby="ask">
        <p id="ask"/>
        <ul/>
        <p class="actions">
          <button class="main"/>
          <button class="cancel"><xsl:call-template name="word"><xsl:with-param name="name">msg_cancel</xsl:with-param></xsl:call-template></button>
        </p>
      </dialog>
    </body>
  </xsl:template>

  <xsl:template name="menu-word">
    <xsl:variable name="word" select="/doc/menuwords/msg[@name = concat('menu_', current()/@name)]"/>
    <xsl:choose>
      <xsl:when test="$word"><xsl:value-of select="$word[1]"/></xsl:when>
      <xsl:otherwise><xsl:value-of select="@name"/></xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <xsl:template name="content">
    <xsl:choose>
      <xsl:when test="confirm/@text"><xsl:call-template name="confirm"/></xsl:when>
      <xsl:when test="reportdata or metadata/rowdata"><div class="block"><xsl:call-template name="insight"/></div></xsl:when>
      <xsl:when test="@func = 'globalindex'"><xsl:call-template name="found"/></xsl:when>
      <xsl:when test="metadata/@type = 'list'"><xsl:call-template name="list"/></xsl:when>
      <xsl:when test="metadata/form"><xsl:call-template name="form"/></xsl:when>
      <xsl:when test="@func = 'dashboard' or @func = 'desktop'"><xsl:call-template name="start"/></xsl:when>
      <xsl:when test="error"><xsl:if test="@return and not(starts-with(error/@type, 'notconfigured'))"><p><a class="button" href="{@return}"><xsl:call-template name="word"><xsl:with-param name="name">msg_back</xsl:with-param></xsl:call-template></a></p></xsl:if></xsl:when>
      <xsl:otherwise><xsl:call-template name="plain"/></xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <!-- What the search has found. Each hit opens its list with a filter. -->
  <xsl:template name="found">
    <xsl:for-each select="elem[func]">
      <xsl:if test="not(preceding-sibling::elem[func = current()/func and filter = current()/filter and description = current()/description])">
        <form method="post" class="found">
          <input type="hidden" name="func" value="{func}.filter"/>
          <input type="hidden" name="sok" value="ok"/>
          <input type="hidden" name="{substring-before(filter, '=')}" value="{substring-after(filter, '=')}"/>
          <button><xsl:value-of select="description"/></button>
        </form>
      </xsl:if>
    </xsl:for-each>
    <xsl:if test="not(elem[func])"><p class="empty"><xsl:call-template name="word"><xsl:with-param name="name">msg_empty</xsl:with-param></xsl:call-template></p></xsl:if>
  </xsl:template>

  <!-- An operation that changes something was opened as a page: ask first. -->
  <xsl:template name="confirm">
    <form method="post" class="sheet">
      <p><xsl:value-of select="confirm/@text"/></p>
      <ul><xsl:for-each select="confirm/elid"><li><xsl:value-of select="."/></li></xsl:for-each></ul>
      <xsl:for-each select="confirm/param"><input type="hidden" name="{@name}" value="{.}"/></xsl:for-each>
      <xsl:call-template name="origin"/>
      <p class="actions">
        <button class="main do-{confirm/@operation}"><xsl:choose>
          <xsl:when test="confirm/@button"><xsl:value-of select="confirm/@button"/></xsl:when>
          <xsl:otherwise><xsl:call-template name="word"><xsl:with-param name="name">msg_ok</xsl:with-param></xsl:call-template></xsl:otherwise>
        </xsl:choose></button>
        <a class="button" href="{@return}"><xsl:call-template name="word"><xsl:with-param name="name">msg_cancel</xsl:with-param></xsl:call-template></a>
      </p>
    </form>
  </xsl:template>

  <!-- A function that has no page of its own. -->
  <xsl:template name="plain">
    <dl class="sheet">
      <xsl:for-each select="*[not(self::mainmenu or self::menuwords or self::messages or self::caller or self::ok or self::banner)]">
        <dt><xsl:value-of select="name()"/></dt>
        <dd>
          <xsl:value-of select="."/>
          <xsl:for-each select="@*"><xsl:text> </xsl:text><xsl:value-of select="concat(name(), ' ', .)"/></xsl:for-each>
        </dd>
      </xsl:for-each>
    </dl>
  </xsl:template>
</xsl:stylesheet>
