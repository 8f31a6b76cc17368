# shellcheck shell=sh disable=SC2034
# What earlier versions of the panel have left, and what can't wait for a site's next save. It runs at each set-up, so a step
# first looks for lines that only those versions wrote. nginx-vhosts.template says what the new ones are for.
rm -f /etc/nginx/vhosts-includes/old-reports.conf /etc/nginx/vhosts-resources/*/names-pages
find /etc/nginx/conf.d -name '*-answers.conf' -exec sed -i 's/_read_timeout 300s;/_read_timeout 1h;/' {} +
sites='/etc/nginx/vhosts var/usrtmp/panvera/*/nginx' # suspended ones too

# They followed includes in all pages, and so in strangers' comments.
mend '^	ssi on;' -e 's/^\tssi on;/\tssi off;/' -e '/^\t\tssi off;/d' \
  -e 's/^\t\ttry_files $uri $uri\/ /\t\tif (-f $shtml_file) {\n\t\t\tssi on;\n\t\t}\n&/'
mend 'set $ssi_place' -e '/^\tset $ssi_place /d' -e '/^\tif ($uri ~ .* {$/{N;N;/\n\t\tset $visited_/d}' \
  -e 's/^\tif ($ssi_place ~ "^0+\(.*\)") {$/\tif ($included ~ "^0(?!(\1)).*:(?1)") {/'

# A stranger's address with a line end in it could keep a worker busy.
mend '"^(?<script>' 's/"^(?<script>/"(?s)^(?<script>/'

# They looked at each request for a front page and for the file.
mend '^	set $own_file "";' -e '/^\tset $own_file "";/d' \
  -e '/^\tif (-f $document_root$uri) {/{N;N;/\n\t\tset $own_file /d}' \
  -e 's/^\tif ($own_file ~\* "\\.(cgi|pl).*/\tif (-f $forbidden_file) {/' \
  -e '/^\tif ($own_file /{N;N;/\n\t\treturn 403;/d}' \
  -e 's/^\t\tif ($own_file ~ "\\.shtml$") {/\t\tif (-f $shtml_file) {/'

# Their scripts took a visitor's word for who he is.
add 'REMOTE_USER' 'fastcgi_param PATH_INFO' 's/^\t\tfastcgi_param PATH_INFO /\t\tfastcgi_param REMOTE_USER $known_visitor;\n&/'
# Nor did they hear of HTTPS that ends at a proxy.
add 'vhosts-includes/visitor' 'fastcgi_param PATH_INFO' 's|^\t\tinclude fastcgi.conf;|&\n\t\tinclude vhosts-includes/visitor;|'
# A location that stood before it got its password has that behind the scripts' own.
add 'set $known_visitor' '^		auth_basic "' '/^\tlocation "/{
    :more
    N
    /\n\t}$/!b more
    /\n\t\tauth_basic "/s/\n\t\tlocation ~ [^\n]*/&\n\t\t\tset $known_visitor $remote_user;/
  }'

# An administrator's own template has other lines: with these, its sites couldn't be saved any more.
if [ ! -e etc/templates/nginx-vhosts.template ]; then
  front_page='s|\(try_files .*\) $front_page[^;]*;|\1 @front_page;|
    s|^\t\ttry_files $uri =404;|\t\ttry_files $uri @missing_script;|'
  mend 'try_files .* $front_page' -e '/^\tinclude vhosts-includes\/front-page;/d' \
    -e 's|^\tinclude /etc/nginx/vhosts-includes/\*.conf;|&\n\tinclude vhosts-includes/front-page;|' \
    -e "$front_page"
  mend '^	set $front_page ' -e '/^\tset $front_page /d' \
    -e '/^\tif (.*{$/{N;N;/\n\t\tset $\(front_\(folder\|page\|root\)\|script_root\) /d}'
  # An administrator may have copied such a line to a site's own settings.
  grep -rlsZ 'try_files .* $front_page' /etc/nginx/vhosts-resources | xargs -0r sed -i "$front_page"

  # They handed out what a site's .htaccess closes.
  mend 'try_files $uri $uri/ @front_page;' -e 's/^\tset $static_file $uri;/\tset $static_file $shown_file;/' \
    -e 's|^\t\ttry_files $uri $uri/ @front_page;|\t\ttry_files $shown_file $uri/ @front_page;|'

  # Nor did they ask it about scripts.
  mend 'try_files $uri @missing_script;' 's|try_files $uri @missing_script;|try_files $shown_script @missing_script;|'

  # They refused a folder for which a .htaccess names a page, such as a cloud's /apps/files/.
  add ' = @front_page;' 'try_files $shown_file $uri/ @front_page;' '/^\t\ttry_files $shown_file /i\
\t\trecursive_error_pages on;\n\t\tif (-d $request_filename) {\n\t\t\terror_page 403 = @front_page;\n\t\t}'
  # Nor did a program's PUT or OPTIONS reach the first page of a folder.
  mend 'error_page 403 = @front_page;' 's/error_page 403 = @front_page;/error_page 403 405 = @front_page;/'

  # Before Apache they showed everybody WonderCMS's password.
  mend 'rar|tar|sql)$")' 's/rar|tar|sql)$")/rar|tar|sql)$|\/data\/database\\.js$")/'

  # Whoever sent a form by HTTP, where a site leads to HTTPS, had it lost on the way, or had again once the site was saved.
  mend '^	return 301 https://$host' -e '/^\tif ($request_method = "POST") {$/{N;N;/\n\t\treturn 307 /d}' \
    -e 's|^\treturn 301 \(https://$host.*\)|\tif ($request_method = "POST") {\n\t\treturn 307 \1\n\t}\n&|'

  # They began each look for a file at "/".
  for folder in /etc/nginx/vhosts/* var/usrtmp/panvera/*/nginx; do
    owner=${folder%/nginx}
    grep -lsZ '^	disable_symlinks if_not_owner;' "$folder"/*.conf |
      xargs -0r sed -i "s|^\(	disable_symlinks if_not_owner\);|\1 \"from=/var/www/${owner##*/}\";|"
  done
fi

# The site that is called like the server didn't reach itself; see OwnPlace in vhost.h.
grep -lsE "^	server_name (.* )?$(hostname -f || hostname)[ ;]" /etc/nginx/vhosts/*/*.conf | while read -r site; do
  grep -qF ' 127.0.1.1:' "$site" ||
    awk '{ print } /^server / { seen = 0 } /^\tlisten / && !seen++ { sub(/ [^ ;]*:/, " 127.0.1.1:"); print }' "$site" |
    put - "$site" "$(stat -c %a "$site")"
done
