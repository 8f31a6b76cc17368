#!/bin/sh
set -eu
. etc/features/common.sh
nginx=/etc/nginx/vhosts-includes/awstats-icons.conf
apache=/etc/apache2/conf-enabled/awstats-icons.conf
[ "$1" = on ] || {
  rm -f $nginx $apache
  exit
}

if is_on nginx && [ ! -e $nginx ]; then
  put etc/features/logs/awstats-nginx.conf $nginx
  service_reload nginx
fi
if is_on httpd httpd-itk && [ ! -e $apache ]; then
  put etc/features/logs/awstats-apache.conf $apache
  service_reload apache2
fi

# Unless somebody has set it up, Debian's own job would mail an error to root every ten minutes.
if ! grep -qs '^SiteDomain="[^"]' /etc/awstats/*.conf*; then
  keep_copy /etc/default/awstats
  sed -i 's/^AWSTATS_ENABLE_CRONTABS=.*/AWSTATS_ENABLE_CRONTABS="no"/' /etc/default/awstats
fi

# Earlier versions made the sites' scripts without pages for earlier months, and with too little time for a busy site.
for script in $(grep -ls '^# HASH awstats-1 ' /etc/webanalyzer.d/*/*); do
  ! grep -q '^page()' "$script" || continue
  site=$(basename "$script")
  sed -i 's/-s KILL 300 /-s KILL 3600 /; \|^/usr/share/awstats/|,$d' "$script"
  sed -n '/^# page FILE/,$p' etc/templates/awstats |
    sed "s|__NAME__|$site|g; s|__BIN__|/usr/lib/cgi-bin/awstats.pl|
      s|__CONFIGDIR__|/etc/webanalyzer.conf.d/awstats|" >>"$script"
done

echo "Analyzer awstats {"
echo "	ConfPath /etc/webanalyzer.conf.d/awstats/awstats.__NAME__.conf"
echo "	BinPath /usr/lib/cgi-bin/awstats.pl"
echo "	Lang en"
# The web servers say that reports are in UTF-8, and not all translations are.
for lang in de es fr it nl pl pt ru tr; do
  ! iconv -f UTF-8 -t UTF-8 "/usr/share/awstats/lang/awstats-$lang.txt" >/dev/null 2>&1 || echo "	Lang $lang"
done
echo "}"
