<?php
// The web server tells it.
$cfg['blowfish_secret'] = $_SERVER['PHPMYADMIN_SECRET'] ?? $cfg['blowfish_secret'];

// Browsers show the cookies to each port of a host, also where a customer's program answers. So at the panel's own host they
// open nothing from another address than that of the log-in. A site's name can be behind a proxy that has many.
$host = strtolower(trim($_SERVER['SERVER_NAME'] ?? '', '[]'));
$own = str_starts_with("$host.", strtolower(gethostname()) . '.'); // often only the first word of its full name
if ($own || $host === 'panel.invalid' || filter_var($host, FILTER_VALIDATE_IP)) {
	$cfg['blowfish_secret'] = md5($cfg['blowfish_secret'] . $_SERVER['REMOTE_ADDR']);
}

// PHP takes a session that is root's, whoever has written it. In its usual folder a customer can give a session's name
// to a file that root has left open to all, and phpMyAdmin would run what he has put there. Where Apache runs it as a
// site's owner these folders are closed, and the usual one has to do.
$own = '/var/lib/phpmyadmin/nginx';
$sessions = '/var/lib/phpmyadmin/sessions';
if (is_writable($own)) {
	$cfg['TempDir'] = $sessions = $own;
}
if (is_writable($sessions)) {
	$cfg['SessionSavePath'] = $sessions;
	ini_set('session.gc_probability', '1'); // the system's job for old sessions doesn't come here
}
