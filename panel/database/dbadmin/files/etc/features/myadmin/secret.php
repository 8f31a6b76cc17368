<?php
// The web server tells it.
$cfg['blowfish_secret'] = $_SERVER['PHPMYADMIN_SECRET'] ?? $cfg['blowfish_secret'];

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
