# shellcheck shell=sh disable=SC2034
# What earlier versions of the panel have left in the sites' files, and what can't wait for a site's next save. It runs at
# each set-up, so a step first looks for lines that only those versions wrote.
sites='/etc/apache2/vhosts var/usrtmp/panvera/*/apache' # suspended ones too

# With ITK no .htaccess could switch PHP's module off.
mend 'php_admin_flag engine on' 's/php_admin_flag engine on/php_flag engine on/'

# Apache didn't know PHP by the name that many a .htaccess has for it, and showed the scripts' text.
add 'Action application/x-httpd-php ' 'Action application/x-httpd-php5 ' 's/^\(\tAction application\/x-httpd-php\)5\( .*\)/&\n\1\2/'

# An administrator's own template has other lines: with these, its sites couldn't be saved any more.
if [ ! -e etc/templates/apache2-vhosts.template ]; then
  # Whoever sent a form by HTTP, where a site leads to HTTPS, had it lost on the way. A condition by which an administrator
  # keeps some addresses from HTTPS counts for the next rule only, so that one stays the next.
  mend '^	RewriteRule "^" "https://.* \[R=301,L]$' -e '/^\tRewriteCond "%{REQUEST_METHOD}" "=POST"$/d' \
    -e '/^\tRewriteRule "^\/" "https:.* \[R=307,L]$/d' \
    -e '/^\tRewriteRule "^" "https:.* \[R=301,L]$/{x;/RewriteCond/!{x;s|^\tRewriteRule "^" \(.* \[R=30\)1,L]$|\tRewriteCond "%{REQUEST_METHOD}" "=POST"\n\tRewriteRule "^/" \17,L]\n&|;b};x}' \
    -e '/^<V\|^[[:blank:]]*Rewrite[CR]/h'

  # PHP as FastCGI didn't know from whom to send a site's letters.
  add FcgidInitialEnv 'SetHandler fcgid-script$' \
    's|^\tServerAdmin \(.*\)$|&\n\t<IfModule fcgid_module>\n\t\tFcgidInitialEnv SERVER_ADMIN \1\n\t</IfModule>|'
fi

if [ ! -e etc/templates/apache2-redirect.template ]; then
  # A redirect from a page to one below it never ended.
  mend 'Redirect 30. "\(/[^"]*[^/"]\)" "https\?://[^/"]*\1/' -e '/^\tServerName /h' -e '/^\tRedirect 30/{G
    s|^\tRedirect \(30.\) "\(/[^"]*[^/"]\)" "\(https\?://\(www\.\)\?\([^/"]*\)\2/[^"%]*\)"\n\tServerName \5$|\tRedirectMatch \1 "^\\Q\2\\E$" "\3"|
    s/\n.*//}'

  # A site that leads to another host got no certificate.
  add panvera-challenges '^	Redirect 30. "/" ' \
    's|^\tRedirect 30. "/" .*|\tIncludeOptional conf-available/panvera-challenges.conf\n&|'
fi
