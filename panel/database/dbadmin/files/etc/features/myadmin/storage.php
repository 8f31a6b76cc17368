<?php
// It would look for its settings, and for queries that it runs when somebody opens a table, in a database "phpmyadmin" and
// in the one that is open. Those are customers', and he can be an administrator. In this one nobody can make a table.
foreach ($cfg['Servers'] ?? [1 => []] as $number => $server) {
	$cfg['Servers'][$number]['pmadb'] = ($server['pmadb'] ?? '') ?: 'information_schema';
	// In one that an administrator has chosen, anybody can store such a query for any other account. No table can have this
	// name. An empty one, or false, stands for phpMyAdmin's own.
	$cfg['Servers'][$number]['bookmarktable'] = 'none ';
}
$cfg['PmaNoRelation_DisableWarning'] = true;

// A "local" file can also be an address, and a cloud would tell this account what it tells no customer.
array_map('stream_wrapper_unregister', array_intersect(['http', 'https', 'ftp', 'ftps', 'data'], stream_get_wrappers()));
