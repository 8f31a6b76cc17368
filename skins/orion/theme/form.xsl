<?xml version="1.0" encoding="UTF-8"?>
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform" xmlns:axo="http://panvera/xslt" exclude-result-prefixes="axo">
  <!-- Where typing begins: a form for something new, or for logging in, is there to be filled in. -->
  <xsl:variable name="first" select="(/doc[not(mainmenu) or key('msg', 'title_new') and not(string(tparams/elid))]/metadata/form//field/*[self::select or self::textarea or self::input[not(@type = 'hidden' or @type = 'checkbox')]][not(@readonly)])[1]/@name"/>

  <xsl:template name="form">
    <xsl:if test="steps/step[2]">
      <ol class="steps">
        <xsl:for-each select="steps/step">
          <li><xsl:if test="@name = /doc/@func"><xsl:attribute name="aria-current">step</xsl:attribute></xsl:if><xsl:value-of select="."/></li>
        </xsl:for-each>
      </ol>
    </xsl:if>
    <!-- A phone would write "Shop" for a database "shop", and correct names that it doesn't know. -->
    <form method="post" class="sheet" enctype="multipart/form-data" autocapitalize="none" autocorrect="off">
      <!-- A program of the front server takes what is too large for the panel. -->
      <xsl:if test="metadata/form/@action"><xsl:attribute name="action"><xsl:value-of select="metadata/form/@action"/></xsl:attribute></xsl:if>
      <input type="hidden" name="func" value="{@func}"/>
      <input type="hidden" name="sok" value="ok"/>
      <xsl:if test="@wanted"><input type="hidden" name="wanted" value="{@wanted}"/></xsl:if>
      <xsl:for-each select="tparams/elid | tparams/plid"><input type="hidden" name="{name()}" value="{.}"/></xsl:for-each>
      <xsl:call-template name="origin"/>
      <xsl:for-each select="metadata/form//field/input[@type = 'hidden']"><input type="hidden" name="{@name}" value="{/doc/*[name() = current()/@name][last()]}"><xsl:call-template name="conditions"/></input></xsl:for-each>
      <xsl:for-each select="metadata/form/page | metadata/form/field">
        <xsl:choose>
          <!-- What few people change opens on a click, or when something in it was refused. -->
          <xsl:when test="self::page[@collapsed = 'yes' or @collapsed = 'new' and not(string(/doc/tparams/elid))]">
            <details id="page-{@name}">
              <xsl:if test="field/*/@name = /doc/error/@object"><xsl:attribute name="open">open</xsl:attribute></xsl:if>
              <summary><xsl:call-template name="word"><xsl:with-param name="name" select="@name"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template></summary>
              <xsl:apply-templates select="field"/>
            </details>
          </xsl:when>
          <xsl:when test="self::page">
            <fieldset id="page-{@name}">
              <legend><xsl:call-template name="word"><xsl:with-param name="name" select="@name"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template></legend>
              <xsl:apply-templates select="field"/>
            </fieldset>
          </xsl:when>
          <xsl:otherwise><xsl:apply-templates select="."/></xsl:otherwise>
        </xsl:choose>
      </xsl:for-each>
      <xsl:if test="/doc/caller"><div class="notice warn ended" role="alert" hidden="hidden"><a href="?" target="_blank"><xsl:call-template name="word"><xsl:with-param name="name">ui_ended</xsl:with-param></xsl:call-template></a></div></xsl:if>
      <p class="actions">
        <xsl:variable name="place" select="metadata/form/@wizard"/>
        <xsl:if test="not(metadata/form/@nosubmit = 'yes')">
          <button class="main"><xsl:if test="contains(@func, '.delete')"><xsl:attribute name="class">main do-delete</xsl:attribute></xsl:if><xsl:call-template name="word">
            <xsl:with-param name="name"><xsl:choose>
              <xsl:when test="$place = 'first' or $place = 'middle'">msg_next</xsl:when>
              <xsl:when test="$place = 'last'">msg_finish</xsl:when>
              <xsl:when test="metadata/form/@submit"><xsl:value-of select="metadata/form/@submit"/></xsl:when>
              <xsl:when test="substring(@func, string-length(@func) - 6) = '.filter'">short_filter</xsl:when>
              <xsl:when test="key('msg', 'title_new') and not(string(tparams/elid))">short_new</xsl:when>
              <xsl:otherwise>msg_ok</xsl:otherwise>
            </xsl:choose></xsl:with-param>
            <xsl:with-param name="otherwise">OK</xsl:with-param>
          </xsl:call-template></button>
        </xsl:if>
        <!-- Enter in a field presses the first button. -->
        <xsl:if test="$place = 'middle' or $place = 'last'"><button name="sback" value="ok" formnovalidate="formnovalidate"><xsl:call-template name="word"><xsl:with-param name="name">msg_back</xsl:with-param></xsl:call-template></button></xsl:if>
        <xsl:for-each select="metadata/form/buttons/button">
          <button name="clicked_button" value="{@name}" class="do-{@name}"><xsl:if test="@type = 'setvalues'"><xsl:attribute name="type">button</xsl:attribute><xsl:attribute name="name"><xsl:value-of select="@name"/></xsl:attribute><xsl:attribute name="data-refresh">yes</xsl:attribute></xsl:if><xsl:call-template name="word"><xsl:with-param name="name" select="concat('msg_', @name)"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template></button>
        </xsl:for-each>
        <xsl:if test="@return"><a class="button" href="{@return}"><xsl:call-template name="word"><xsl:with-param name="name"><xsl:choose><xsl:when test="metadata/form/@nosubmit = 'yes'">msg_back</xsl:when><xsl:otherwise>msg_cancel</xsl:otherwise></xsl:choose></xsl:with-param></xsl:call-template></a></xsl:if>
      </p>
    </form>
    <!-- A button in a row sends that row alone. Forms can't stand in each other. -->
    <xsl:for-each select="list/elem[*/button]">
      <xsl:variable name="key" select="/doc/metadata/form//list[@name = current()/../@name]/@key"/>
      <form method="post" id="{generate-id()}" class="row">
        <input type="hidden" name="func" value="{/doc/@func}"/>
        <input type="hidden" name="sok" value="ok"/>
        <xsl:for-each select="/doc/tparams/elid | /doc/tparams/plid"><input type="hidden" name="{name()}" value="{.}"/></xsl:for-each>
        <xsl:call-template name="origin"/>
        <input type="hidden" name="{$key}" value="{*[name() = $key]}"/>
      </form>
    </xsl:for-each>
  </xsl:template>

  <!-- For whom it was made, and the page to which it returns. -->
  <xsl:template name="origin">
    <xsl:if test="/doc/caller"><input type="hidden" name="made_for" value="{/doc/caller/@name}"/></xsl:if>
    <xsl:if test="string-length(/doc/@return) &gt; 1"><input type="hidden" name="came_from" value="{substring-after(/doc/@return, '?')}"/></xsl:if>
  </xsl:template>

  <xsl:template match="list" mode="input">
    <xsl:variable name="cols" select="col"/>
    <xsl:variable name="rows" select="/doc/list[@name = current()/@name]/elem"/>
    <xsl:choose>
      <xsl:when test="$rows">
        <table>
          <thead><tr><xsl:for-each select="$cols"><th scope="col">
            <xsl:if test="not(@type = 'button')"><xsl:call-template name="word"><xsl:with-param name="name" select="@name"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template></xsl:if>
          </th></xsl:for-each></tr></thead>
          <tbody>
            <xsl:for-each select="$rows">
              <xsl:variable name="row" select="."/>
              <tr>
                <xsl:for-each select="$cols">
                  <td>
                    <xsl:if test="not(@type = 'button')">
                      <xsl:attribute name="data-name"><xsl:call-template name="word"><xsl:with-param name="name" select="@name"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template></xsl:attribute>
                      <xsl:call-template name="cell"><xsl:with-param name="row" select="$row"/></xsl:call-template></xsl:if>
                    <xsl:for-each select="$row/*[name() = current()[@type = 'button']/@name]/button">
                      <button form="{generate-id($row)}" name="clicked_button" value="{@name}" class="do-{@name}" data-confirm="{key('msg', concat('msg_confirm_', @name))[1]}">
                        <xsl:call-template name="word"><xsl:with-param name="name" select="concat('short_', @name)"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template>
                      </button>
                    </xsl:for-each>
                  </td>
                </xsl:for-each>
              </tr>
            </xsl:for-each>
          </tbody>
        </table>
      </xsl:when>
      <xsl:otherwise><p><xsl:call-template name="word">
        <xsl:with-param name="name" select="concat('msg_empty_', @name)"/>
        <xsl:with-param name="otherwise"><xsl:call-template name="word"><xsl:with-param name="name">msg_empty</xsl:with-param></xsl:call-template></xsl:with-param>
      </xsl:call-template></p></xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <xsl:template match="field[*][not(*[not(@type = 'hidden')])]"/>
  <xsl:template match="field[*][not(*[not(self::input[@type = 'hidden'])])]"><xsl:apply-templates select="*" mode="input"/></xsl:template>

  <xsl:template match="field">
    <xsl:variable name="names" select="*/@name"/>
    <xsl:variable name="bad" select="/doc/error[@object = $names]"/>
    <div id="field-{@name}">
      <xsl:attribute name="class">field<xsl:if test="$bad"> bad</xsl:if><xsl:if test="input[@type = 'checkbox'] and count(*[not(@type = 'hidden')]) = 1"> box</xsl:if><xsl:if test="@noname = 'yes'"> wide</xsl:if></xsl:attribute>
      <xsl:if test="not(@noname = 'yes')">
        <label for="in-{*[1]/@name}"><xsl:call-template name="word"><xsl:with-param name="name" select="@name"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template></label>
      </xsl:if>
      <div><xsl:apply-templates select="*" mode="input"/></div>
      <xsl:variable name="new-hint" select="key('msg', concat('hint_', @name, '_new'))[not(string(/doc/tparams/elid))]"/>
      <xsl:variable name="hint" select="($new-hint | key('msg', concat('hint_', @name))[not($new-hint)])[1]"/>
      <xsl:if test="$bad"><small class="wrong" role="alert" id="wrong"><xsl:call-template name="reason"/></small></xsl:if>
      <xsl:if test="string($hint)"><small id="hint-{@name}"><xsl:value-of select="$hint"/></small></xsl:if>
    </div>
  </xsl:template>

  <xsl:template name="conditions">
    <xsl:if test="if"><xsl:attribute name="data-if"><xsl:for-each select="if"><xsl:value-of select="concat(@value, '=', @hide, ';')"/></xsl:for-each></xsl:attribute></xsl:if>
    <xsl:if test="else"><xsl:attribute name="data-else"><xsl:for-each select="else"><xsl:value-of select="concat(@hide, ';')"/></xsl:for-each></xsl:attribute></xsl:if>
  </xsl:template>

  <xsl:template name="common">
    <xsl:attribute name="id">in-<xsl:value-of select="@name"/></xsl:attribute>
    <xsl:attribute name="name"><xsl:value-of select="@name"/></xsl:attribute>
    <xsl:if test="../@noname = 'yes'"><xsl:attribute name="aria-label"><xsl:call-template name="word">
      <xsl:with-param name="name" select="@name"/><xsl:with-param name="otherwise" select="key('msg', ../../@name)[1]"/>
    </xsl:call-template></xsl:attribute></xsl:if>
    <xsl:variable name="bad" select="@name = /doc/error/@object"/>
    <xsl:variable name="hint" select="string(key('msg', concat('hint_', ../@name)))"/>
    <xsl:if test="$bad or $hint"><xsl:attribute name="aria-describedby"><xsl:if test="$bad">wrong </xsl:if><xsl:if test="$hint">hint-<xsl:value-of select="../@name"/></xsl:if></xsl:attribute></xsl:if>
    <xsl:if test="$bad"><xsl:attribute name="aria-invalid">true</xsl:attribute></xsl:if>
    <xsl:if test="$bad or not(/doc/error) and @name = $first"><xsl:attribute name="autofocus">autofocus</xsl:attribute></xsl:if>
    <xsl:if test="@required = 'yes'"><xsl:attribute name="required">required</xsl:attribute></xsl:if>
    <xsl:if test="@maxlength"><xsl:attribute name="maxlength"><xsl:value-of select="@maxlength"/></xsl:attribute></xsl:if>
    <xsl:if test="@readonly = 'yes'"><xsl:attribute name="readonly">readonly</xsl:attribute></xsl:if>
    <xsl:call-template name="conditions"/>
    <xsl:if test="@setvalues"><xsl:attribute name="data-setvalues">yes</xsl:attribute></xsl:if>
    <xsl:if test="@check and not(string(@zoom))">
      <xsl:attribute name="data-check"><xsl:value-of select="@check"/></xsl:attribute>
      <xsl:if test="@checkargs"><xsl:attribute name="data-checkargs"><xsl:value-of select="@checkargs"/></xsl:attribute></xsl:if>
    </xsl:if>
  </xsl:template>

  <xsl:template match="input" mode="input">
    <xsl:variable name="value" select="/doc/*[name() = current()/@name][1]"/>
    <xsl:choose>
      <xsl:when test="@type = 'checkbox'">
        <!-- Holds when the box isn't ticked: of two values, the later one counts. -->
        <span class="pick">
          <input type="hidden" name="{@name}" value="off"><xsl:if test="@readonly = 'yes' and $value = 'on'"><xsl:attribute name="value">on</xsl:attribute></xsl:if></input>
          <input type="checkbox" value="on">
            <xsl:call-template name="common"/>
            <xsl:if test="@readonly = 'yes'"><xsl:attribute name="disabled">disabled</xsl:attribute></xsl:if>
            <xsl:if test="$value = 'on'"><xsl:attribute name="checked">checked</xsl:attribute></xsl:if>
          </input>
          <xsl:if test="../input[not(@type = 'hidden')][2]"><label for="in-{@name}"><xsl:call-template name="word"><xsl:with-param name="name" select="@name"/></xsl:call-template></label></xsl:if>
        </span>
      </xsl:when>
      <xsl:when test="@type = 'password'">
        <!-- Or the browser doesn't know whose password it has to keep. -->
        <xsl:if test="@autocomplete = 'current-password' and /doc/caller"><input hidden="hidden" autocomplete="username" value="{/doc/caller/@name}"/></xsl:if>
        <input type="password" autocomplete="new-password">
          <xsl:call-template name="common"/>
          <!-- Short new ones are guessed within days. What scripts and imports send is left to them. -->
          <xsl:if test="@checkpasswd"><xsl:attribute name="minlength">8</xsl:attribute></xsl:if>
          <!-- What was entered in a wizard travels with its pages, and is still there after a step back. In some forms an
               empty password means none. -->
          <xsl:if test="(/doc/metadata/form/@wizard or @filled = 'yes') and string($value)"><xsl:attribute name="value"><xsl:value-of select="$value"/></xsl:attribute></xsl:if>
          <xsl:if test="@autocomplete"><xsl:attribute name="autocomplete"><xsl:value-of select="@autocomplete"/></xsl:attribute></xsl:if>
        </input>
        <xsl:if test="@checkpasswd"><button type="button" class="suggest" data-again="{@checkpasswd}" hidden="hidden"><xsl:call-template name="word"><xsl:with-param name="name">ui_suggest</xsl:with-param></xsl:call-template></button></xsl:if>
      </xsl:when>
      <xsl:when test="@type = 'file'"><input type="file"><xsl:call-template name="common"/></input></xsl:when>
      <xsl:when test="@type = 'hidden'"/>
      <xsl:otherwise>
        <input type="text" value="{$value}"><xsl:call-template name="common"/><xsl:if test="@autocomplete"><xsl:attribute name="autocomplete"><xsl:value-of select="@autocomplete"/></xsl:attribute></xsl:if></input>
      </xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <xsl:template match="textarea" mode="input">
    <textarea rows="6"><xsl:call-template name="common"/><xsl:if test="@fontfamily"><xsl:attribute name="class">fixed</xsl:attribute></xsl:if><xsl:if test="@rows"><xsl:attribute name="rows"><xsl:value-of select="@rows"/></xsl:attribute></xsl:if>
      <!-- A browser drops a line end at the start. -->
      <xsl:if test="starts-with(translate(/doc/*[name() = current()/@name][1], '&#13;', '&#10;'), '&#10;')"><xsl:text>&#10;</xsl:text></xsl:if>
      <xsl:value-of select="/doc/*[name() = current()/@name][1]"/>
    </textarea>
  </xsl:template>

  <xsl:template match="select" mode="input">
    <xsl:variable name="multiple" select="@type = 'multiple'"/>
    <xsl:variable name="value" select="/doc/*[name() = current()/@name][$multiple or position() = 1]"/>
    <select>
      <xsl:call-template name="common"/>
      <xsl:if test="@depend"><xsl:attribute name="data-depend"><xsl:value-of select="@depend"/></xsl:attribute></xsl:if>
      <!-- Under such a name all values count, not only the last. -->
      <xsl:if test="$multiple"><xsl:attribute name="name"><xsl:value-of select="@name"/>[]</xsl:attribute><xsl:attribute name="multiple">multiple</xsl:attribute></xsl:if>
      <xsl:variable name="choices" select="count(/doc/slist[@name = current()/@name][1]/*)"/>
      <xsl:if test="$multiple"><xsl:attribute name="size"><xsl:choose><xsl:when test="$choices &gt; 12">12</xsl:when><xsl:otherwise><xsl:value-of select="$choices + ($choices &lt; 2)"/></xsl:otherwise></xsl:choose></xsl:attribute></xsl:if>
      <!-- Browsers know no select that is only read: it gets no other choice. -->
      <xsl:variable name="fixed" select="@readonly = 'yes' and not(@type = 'multiple') and string($value)"/>
      <xsl:for-each select="/doc/slist[@name = current()/@name][1]/*[not($fixed) or @key = $value or not(@key) and . = $value]">
        <xsl:variable name="key"><xsl:choose><xsl:when test="@key"><xsl:value-of select="@key"/></xsl:when><xsl:otherwise><xsl:value-of select="."/></xsl:otherwise></xsl:choose></xsl:variable>
        <option value="{$key}">
          <xsl:if test="@depend"><xsl:attribute name="data-for"><xsl:value-of select="@depend"/></xsl:attribute></xsl:if>
          <xsl:if test="$key = $value or $multiple and contains(concat(', ', $value, ','), concat(', ', $key, ','))"><xsl:attribute name="selected">selected</xsl:attribute></xsl:if>
          <xsl:choose>
            <xsl:when test="self::msg or . = '*'"><xsl:call-template name="word"><xsl:with-param name="name" select="string(.)"/><xsl:with-param name="otherwise" select="string(.)"/></xsl:call-template></xsl:when>
            <xsl:otherwise><xsl:call-template name="no-words"><xsl:with-param name="text" select="string(.)"/></xsl:call-template><xsl:value-of select="."/></xsl:otherwise>
          </xsl:choose>
        </option>
      </xsl:for-each>
    </select>
    <xsl:if test="$multiple"><button type="button" class="every" data-for="{@name}" hidden="hidden"><xsl:call-template name="word"><xsl:with-param name="name">ui_all</xsl:with-param></xsl:call-template></button></xsl:if>
  </xsl:template>

  <xsl:template match="textdata" mode="input">
    <output>
      <!-- What the panel remarks on other fields changes with them. -->
      <xsl:if test="@type = 'data' and ../@noname = 'yes'"><xsl:attribute name="data-note"><xsl:value-of select="@name"/></xsl:attribute></xsl:if>
      <xsl:choose>
        <xsl:when test="@type = 'msg'">
          <xsl:variable name="word" select="/doc/*[name() = current()/@name][1]"/>
          <xsl:call-template name="word">
            <xsl:with-param name="name"><xsl:choose><xsl:when test="string($word)"><xsl:value-of select="$word"/></xsl:when><xsl:otherwise><xsl:value-of select="@name"/></xsl:otherwise></xsl:choose></xsl:with-param>
            <xsl:with-param name="otherwise" select="string($word)"/>
          </xsl:call-template>
        </xsl:when>
        <xsl:otherwise>
          <xsl:variable name="value" select="string(/doc/*[name() = current()/@name][1])"/>
          <xsl:call-template name="no-words"><xsl:with-param name="text" select="$value"/></xsl:call-template>
          <xsl:value-of select="$value"/>
        </xsl:otherwise>
      </xsl:choose>
    </output>
  </xsl:template>

  <xsl:template match="textdata[starts-with(@href, 'http')]" mode="input">
    <a href="{@href}" target="_blank" rel="noopener noreferrer"><xsl:value-of select="@words"/></a>
  </xsl:template>

  <!-- A mark beside a value, in words. -->
  <xsl:template match="img[@name]" mode="input">
    <xsl:text> </xsl:text>
    <span class="state {@img}"><xsl:call-template name="word"><xsl:with-param name="name" select="@name"/></xsl:call-template></span>
  </xsl:template>

  <xsl:template match="slider" mode="input">
    <input type="number" min="{@min}" max="{@max}" step="{@step}" value="{/doc/*[name() = current()/@name][1]}"><xsl:call-template name="common"/></input>
  </xsl:template>

  <!-- Folders, each below the one that holds it. -->
  <xsl:template match="tree" mode="input">
    <xsl:variable name="value" select="/doc/*[name() = current()/@name][1]"/>
    <select size="8">
      <xsl:call-template name="common"/>
      <xsl:for-each select="/doc/tlist[@name = current()/@name][1]//val">
        <option value="{@key}">
          <xsl:if test="@key = $value"><xsl:attribute name="selected">selected</xsl:attribute></xsl:if>
          <xsl:if test="@collapsed and not(tlist/val)"><xsl:attribute name="data-collapsed">yes</xsl:attribute></xsl:if>
          <xsl:for-each select="ancestor::val">&#160;&#160;&#160;</xsl:for-each>
          <xsl:value-of select="text()[1]"/>
          <xsl:if test="@collapsed and not(tlist/val)"><xsl:if test="not(text()[1] = '/' or text()[1] = '~/')">/</xsl:if>…</xsl:if>
        </option>
      </xsl:for-each>
    </select>
  </xsl:template>

  <xsl:template match="link" mode="input">
    <xsl:variable name="value" select="/doc/*[name() = current()/@name][1]"/>
    <a href="?func={@func}&amp;elid={/doc/tparams/elid}">
      <xsl:choose>
        <xsl:when test="string($value)"><xsl:value-of select="$value"/></xsl:when>
        <xsl:otherwise><xsl:call-template name="word"><xsl:with-param name="name" select="@name"/><xsl:with-param name="otherwise" select="@name"/></xsl:call-template></xsl:otherwise>
      </xsl:choose>
    </a>
  </xsl:template>

  <!-- An address elsewhere. -->
  <xsl:template match="link[not(@func)]" mode="input">
    <xsl:variable name="address" select="string(/doc/*[name() = current()/@name][1])"/>
    <xsl:choose>
      <xsl:when test="starts-with($address, 'https://') or starts-with($address, 'http://') or starts-with($address, 'mailto:')">
        <a href="{$address}" target="_blank" rel="noopener noreferrer"><xsl:value-of select="axo:replace($address, 'mailto:', '')"/></a>
      </xsl:when>
      <xsl:otherwise><output><xsl:value-of select="$address"/></output></xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <!-- The outline of dark squares, as a phone's camera reads it. -->
  <xsl:template match="picture" mode="input">
    <xsl:for-each select="/doc/*[name() = current()/@name][1]">
      <svg class="code" viewBox="0 0 {@size} {@size}" role="img" aria-labelledby="hint-{name()}" shape-rendering="crispEdges"><path d="{.}"/></svg>
    </xsl:for-each>
  </xsl:template>

  <xsl:template match="htmldata" mode="input"><output><xsl:value-of select="axo:replace(string(/doc/*[name() = current()/@name][1]), '&lt;br/&gt;', '&#10;')"/></output></xsl:template>
  <xsl:template match="desc" mode="input"><xsl:text> </xsl:text><span><xsl:call-template name="word"><xsl:with-param name="name" select="@name"/></xsl:call-template></span></xsl:template>
  <xsl:template match="*" mode="input"/>
</xsl:stylesheet>
