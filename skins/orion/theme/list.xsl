<?xml version="1.0" encoding="UTF-8"?>
<!-- A list is a form around its rows: the ticked ones go with the button that is pressed. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform" xmlns:axo="http://panvera/xslt"
    exclude-result-prefixes="axo">
  <xsl:template name="list">
    <xsl:variable name="key"><xsl:choose><xsl:when test="metadata/@key"><xsl:value-of select="metadata/@key"/></xsl:when><xsl:otherwise>id</xsl:otherwise></xsl:choose></xsl:variable>
    <xsl:variable name="ticks" select="metadata/toolbar//toolbtn[@type = 'edit' or @type = 'group' or @type = 'editlist' or @type = 'list']"/>
    <!-- Where each button takes one row, nobody is offered all of them. -->
    <xsl:variable name="several" select="metadata/toolbar//toolbtn[@type = 'group' or @several = 'yes']"/>
    <xsl:if test="filter/human">
      <form method="post" class="narrowed">
        <input type="hidden" name="func" value="{metadata/toolbar//toolbtn[@type = 'filter'][1]/@func}"/>
        <input type="hidden" name="sok" value="ok"/>
        <input type="hidden" name="drop" value="on"/>
        <xsl:value-of select="axo:replace(axo:replace(string(filter/human), ' ~ ', ': '), ' = ', ': ')"/>
        <xsl:text> </xsl:text>
        <button><xsl:call-template name="word"><xsl:with-param name="name">ui_showall</xsl:with-param></xsl:call-template></button>
      </form>
    </xsl:if>
    <!-- A browser that goes back ticks by their places the rows that were ticked: after a deletion these are others. -->
    <form method="get" class="list" autocomplete="off" data-address="{pages/@href}" data-caller="{/doc/caller/@name}">
      <xsl:if test="metadata/@autoupdate"><xsl:attribute name="data-autoupdate"><xsl:value-of select="metadata/@autoupdate"/></xsl:attribute></xsl:if>
      <xsl:if test="string(plid)"><input type="hidden" name="plid" value="{plid}"/></xsl:if>
      <xsl:if test="metadata/toolbar">
        <xsl:variable name="always" select="metadata/toolbar//toolbtn[@always]"/>
        <xsl:variable name="picked" select="metadata/toolbar//toolbtn[not(@href or @always)]"/>
        <div class="toolbar">
          <xsl:for-each select="metadata/toolbar//toolbtn[@href]">
            <a class="button {@type}" href="{@href}" title="{key('msg', concat('hint_', @name))[1]}">
              <xsl:call-template name="word"><xsl:with-param name="name" select="concat('short_', @name)"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template>
            </a>
          </xsl:for-each>
          <xsl:apply-templates select="$always"/>
          <xsl:if test="$picked and elem">
            <div class="row-tools">
              <span class="picked-count" role="status"><xsl:attribute name="data-none"><xsl:call-template name="word"><xsl:with-param name="name">ui_pick</xsl:with-param></xsl:call-template></xsl:attribute><xsl:attribute name="data-some"><xsl:call-template name="word"><xsl:with-param name="name">ui_picked</xsl:with-param></xsl:call-template></xsl:attribute></span>
              <xsl:if test="$several and pages/@count &gt; 1"><a class="whole" href="{pages/@whole}#all" hidden="hidden"><xsl:call-template name="word"><xsl:with-param name="name">ui_whole</xsl:with-param></xsl:call-template> (<xsl:value-of select="pages/@rows"/>)</a></xsl:if>
              <!-- What is wanted most comes first, whatever modules have put between. -->
              <xsl:variable name="usual" select="$picked[@name = 'edit'] | $picked[@name = 'delete' and $picked/@name = 'edit']"/>
              <xsl:apply-templates select="$usual"/>
              <xsl:apply-templates select="$picked[not(@name = $usual/@name)]"/>
            </div>
          </xsl:if>
        </div>
      </xsl:if>
      <xsl:choose>
        <!-- Settings: each row is a name with its value. -->
        <xsl:when test="elem and not(metadata/coldata/col)">
          <div class="scroll">
            <table>
              <xsl:for-each select="elem/*">
                <tr>
                  <td><a href="?func={/doc/@func}.edit&amp;elid={name()}"><xsl:value-of select="name()"/></a></td>
                  <td><xsl:value-of select="."/></td>
                </tr>
              </xsl:for-each>
            </table>
          </div>
        </xsl:when>
        <xsl:when test="elem">
          <div class="scroll">
            <table>
              <thead>
                <tr>
                  <xsl:if test="$ticks"><th class="tick"><xsl:if test="$several">
                    <xsl:variable name="word"><xsl:call-template name="word"><xsl:with-param name="name">ui_all</xsl:with-param></xsl:call-template></xsl:variable>
                    <xsl:attribute name="data-name"><xsl:value-of select="$word"/></xsl:attribute>
                    <input type="checkbox" class="all" aria-label="{$word}"/>
                  </xsl:if></th></xsl:if>
                  <xsl:for-each select="metadata/coldata/col">
                    <th scope="col" title="{key('msg', concat('hint_', @name))[1]}">
                      <xsl:if test="@sorted"><xsl:attribute name="aria-sort"><xsl:value-of select="@sorted"/></xsl:attribute></xsl:if>
                      <a href="{@href}">
                        <xsl:call-template name="word"><xsl:with-param name="name" select="@name"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template>
                      </a>
                    </th>
                  </xsl:for-each>
                </tr>
              </thead>
              <tbody>
                <xsl:variable name="cols" select="metadata/coldata/col"/>
                <xsl:variable name="rules" select="metadata/toolbar//toolbtn/*/@name"/>
                <xsl:for-each select="elem">
                  <xsl:variable name="row" select="."/>
                  <xsl:variable name="cell" select="*[name() = $key][1]"/>
                  <xsl:variable name="id" select="$cell/@orig | $cell[not(@orig)]"/>
                  <xsl:variable name="named" select="*[name() = $cols[1]/@name][string(.)]"/>
                  <tr>
                    <xsl:if test="$rules"><xsl:attribute name="data-props"><xsl:for-each select="*[name() = $rules]"><xsl:value-of select="concat(name(), '=', ., ';')"/></xsl:for-each></xsl:attribute></xsl:if>
                    <xsl:if test="$ticks"><td class="tick"><input type="checkbox" name="elid" value="{$id}" aria-label="{($named | $id[not($named)])[1]}"/></td></xsl:if>
                    <xsl:for-each select="$cols">
                      <xsl:variable name="name" select="string(@name)"/>
                      <td data-name="{@label}">
                        <xsl:if test="@date"><xsl:attribute name="class">date</xsl:attribute></xsl:if>
                        <xsl:if test="@plain"><xsl:call-template name="no-words"><xsl:with-param name="text" select="string($row/*[name() = $name])"/></xsl:call-template></xsl:if>
                        <xsl:choose>
                          <xsl:when test="position() = 1 and $row/@href"><a href="{$row/@href}"><xsl:call-template name="cell"><xsl:with-param name="row" select="$row"/></xsl:call-template></a></xsl:when>
                          <xsl:when test="@plain"><xsl:value-of select="$row/*[name() = $name]"/></xsl:when>
                          <xsl:otherwise><xsl:call-template name="cell"><xsl:with-param name="row" select="$row"/></xsl:call-template></xsl:otherwise>
                        </xsl:choose>
                      </td>
                    </xsl:for-each>
                  </tr>
                </xsl:for-each>
              </tbody>
            </table>
          </div>
          <xsl:call-template name="pages"/>
        </xsl:when>
        <xsl:otherwise><p class="empty"><xsl:call-template name="word"><xsl:with-param name="name"><xsl:choose><xsl:when test="filter/human">ui_nomatch</xsl:when><xsl:otherwise>msg_empty</xsl:otherwise></xsl:choose></xsl:with-param></xsl:call-template></p></xsl:otherwise>
      </xsl:choose>
    </form>
  </xsl:template>

  <xsl:template match="toolbtn">
    <button name="func" value="{@func}" class="{@type} do-{@name}" title="{key('msg', concat('hint_', @name))[1]}" data-type="{@type}">
      <xsl:if test="@always"><xsl:attribute name="data-always">yes</xsl:attribute></xsl:if>
      <xsl:if test="@type = 'group'"><xsl:attribute name="data-confirm"><xsl:value-of select="key('msg', concat('msg_confirm_', @name))[1]"/></xsl:attribute></xsl:if>
      <xsl:if test="@several = 'yes'"><xsl:attribute name="data-several">yes</xsl:attribute></xsl:if>
      <xsl:if test="@target = 'blank'"><xsl:attribute name="data-blank">yes</xsl:attribute></xsl:if>
      <xsl:if test="show"><xsl:attribute name="data-show"><xsl:value-of select="concat(show/@name, '=', show/@value)"/></xsl:attribute></xsl:if>
      <xsl:if test="hide"><xsl:attribute name="data-hide"><xsl:for-each select="hide"><xsl:value-of select="concat(@name, '=', @value, ';')"/></xsl:for-each></xsl:attribute></xsl:if>
      <xsl:call-template name="word"><xsl:with-param name="name" select="concat('short_', @name)"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template>
    </button>
  </xsl:template>

  <xsl:template name="cell">
    <xsl:param name="row"/>
    <xsl:variable name="col" select="."/>
    <xsl:variable name="name" select="string(@name)"/>
    <xsl:variable name="value" select="$row/*[name() = $name][1]"/>
    <xsl:choose>
      <xsl:when test="@type = 'indicator'">
        <xsl:variable name="used" select="number($row/*[name() = concat($col/@name, '_used')])"/>
        <xsl:variable name="total" select="number($row/*[name() = concat($col/@name, '_total')])"/>
        <xsl:choose>
          <xsl:when test="$total &gt; 0"><meter min="0" max="{$total}" value="{$used}" aria-label="{@label}"/><xsl:value-of select="concat(' ', $used, ' / ', $total)"/></xsl:when>
          <xsl:otherwise><xsl:value-of select="$used"/> / ∞</xsl:otherwise>
        </xsl:choose>
      </xsl:when>
      <xsl:when test="@type = 'msg' and key('msg', concat($name, '_', $value))"><xsl:value-of select="key('msg', concat($name, '_', $value))"/></xsl:when>
      <xsl:when test="@type = 'msg'">
        <xsl:call-template name="word">
          <xsl:with-param name="name" select="concat(@name, '_', $value)"/>
          <xsl:with-param name="otherwise"><xsl:call-template name="word"><xsl:with-param name="name" select="string($value)"/><xsl:with-param name="otherwise" select="$value"/></xsl:call-template></xsl:with-param>
        </xsl:call-template>
      </xsl:when>
      <xsl:when test="prop or xprop">
        <xsl:for-each select="prop | xprop">
          <xsl:variable name="state" select="$row/*[name() = current()/@name][1]"/>
          <xsl:if test="$state and (self::prop or $state = @value)">
            <xsl:variable name="about"><xsl:value-of select="@name"/><xsl:if test="@value">_<xsl:value-of select="@value"/></xsl:if></xsl:variable>
            <xsl:variable name="hint" select="key('msg', concat('hint_p_', $about))[1]"/>
            <xsl:variable name="short" select="key('msg', concat('short_p_', $about))[1]"/>
            <span class="state {@name}-{@value}">
              <xsl:if test="$short"><xsl:attribute name="title"><xsl:value-of select="$hint"/></xsl:attribute></xsl:if>
              <xsl:value-of select="($short | $hint[not($short)])[1]"/>
            </span>
          </xsl:if>
        </xsl:for-each>
      </xsl:when>
      <xsl:otherwise><xsl:value-of select="$value"/></xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <xsl:template name="pages">
    <xsl:if test="pages[@count &gt; 1]">
      <p class="pages">
        <xsl:if test="pages/@page &gt; 1"><a class="button" href="{pages/@href}&amp;p_num={pages/@page - 1}" rel="prev"><xsl:call-template name="word"><xsl:with-param name="name">ui_prev</xsl:with-param></xsl:call-template></a></xsl:if>
        <span><xsl:value-of select="concat(pages/@first, '–', pages/@last, ' / ', pages/@rows)"/></span>
        <xsl:if test="pages/@page &lt; pages/@count"><a class="button" href="{pages/@href}&amp;p_num={pages/@page + 1}" rel="next"><xsl:call-template name="word"><xsl:with-param name="name">ui_next</xsl:with-param></xsl:call-template></a></xsl:if>
      </p>
    </xsl:if>
  </xsl:template>
</xsl:stylesheet>
