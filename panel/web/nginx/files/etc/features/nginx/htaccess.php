<?php
// Tells nginx what the site's .htaccess says, which only Apache reads: which page answers for an address that is no file, and
// whether it closes one that is. It runs as the site's owner, in his own pool of PHP-FPM, and nginx then asks for what it
// names in its usual way. It has to run on each version of PHP that a customer can choose, from 5.4 on.

/** "[L,R=301]" is array("L" => "", "R" => "301"). */
function read_flags($text) {
	$short = array('LAST' => 'L', 'REDIRECT' => 'R', 'FORBIDDEN' => 'F', 'GONE' => 'G', 'NOCASE' => 'NC', 'ORNEXT' => 'OR',
		'QSAPPEND' => 'QSA', 'QSDISCARD' => 'QSD', 'SKIP' => 'S', 'NEXT' => 'N', 'CHAIN' => 'C', 'ENV' => 'E',
		'NOESCAPE' => 'NE');
	$flags = array();
	foreach (explode(',', trim($text, '[]')) as $flag) {
		list($name, $value) = explode('=', trim($flag), 2) + array('', '');
		$name = strtoupper($name);
		if (isset($short[$name])) $name = $short[$name];
		$flags[$name] = $name === 'E' && isset($flags['E']) ? "$flags[E],$value" : $value;
	}
	return $flags;
}

/** A "Redirect" as a rule for the whole address. Null if it is about another one: a site that has moved has thousands. */
function read_redirect($word, $words, $uri) {
	$statuses = array('permanent' => 301, 'temp' => 302, 'seeother' => 303, 'gone' => 410);
	$status = substr($word, 8); // of "redirectpermanent"
	if (preg_match('/^[a-z\d]+$/i', $words[0])) $status = strtolower(array_shift($words));
	if (isset($statuses[$status])) $status = $statuses[$status];
	list($from, $to) = $words + array('', '');
	if ($word !== 'redirectmatch') {
		if ($from === '' || strpos($uri, $from) !== 0) return null;
		$from = '^' . preg_quote($from) . (substr($from, -1) === '/' ? '(.*)$' : '(|/.*)$');
		$to = addcslashes($to, '\\$%') . '$1';
	} else {
		$from = strtr($from, array('\\\\' => '\\')); // Apache takes two for one, but not in a RewriteRule
	}
	return array($from, $to, array('R' => (int)$status, 'NE' => ''), array());
}

/** Whether a section of a .htaccess is about this file. All usual modules count as present. */
function is_for($word, $words, $name) {
	if ($word === '<ifmodule') return strpos($words[0], '!') !== 0;
	if ($word === '<ifversion') return strpos($words[0], '>') === 0;
	if ($word === '<limit') return in_array(strtr($_SERVER['REQUEST_METHOD'], array('HEAD' => 'GET')), $words);
	if ($word === '<requireany' || $word === '<requireall') return true;
	if ($word === '<files' && $words[0] !== '~') return fnmatch($words[0], $name);
	return strpos($word, '<files') === 0 && @preg_match("\1" . end($words) . "\1", $name);
}

/** Whom a list from before 2027 names may have another address now, or have forgotten the password: nobody was asked. */
function is_old($list) {
	return filectime($list) < strtotime('2027-01-01');
}

/**
 * Whether one of these is this address, or a net that has it, as "10.1", "10.1.0.0/16" or "10.1.0.0/255.255.0.0". Null if some
 * are something else.
 */
function have_address($nets, $address) {
	$have = false;
	foreach ($nets as $net) {
		list($start, $length) = explode('/', $net) + array('', 128);
		if (strpos("$address.", rtrim($start, '.') . '.') === 0) return true;
		if (!preg_match('/^(\d[\d.]*|[\da-f]*:[\da-f:.]*)(\/[\d.]+)?$/i', $net)) {
			$have = null;
			continue;
		}
		if (strpos($length, '.')) $length = substr_count(decbin(ip2long($length)), '1');
		$mask = str_repeat("\xFF", $length >> 3) . chr(0xFF00 >> ($length & 7) & 0xFF);
		list($start, $asked) = array(@inet_pton($start), @inet_pton($address));
		if ($start && strlen($start) === strlen($asked) && ($start & $mask) === ($asked & $mask)) return true;
	}
	return $have;
}

/**
 * What a "Deny", "Allow" or "Require" says, of some files ("file_closed", "logins") or of the whole folder ("closed").
 * "let_in": a line before lets this visitor in. "kept_out": one names him. "for_some": one lets in only others.
 */
function read_access($word, $words, $in_files, &$found) {
	list($first, $second) = $words + array('', '');
	$is_visitor = $_SERVER['REMOTE_ADDR'] !== $_SERVER['SERVER_ADDR']; // jobs ask for wp-cron.php
	$nets = preg_grep('/^(from|not|ip|host|local(host)?)$/i', $words, PREG_GREP_INVERT);
	$has_visitor = have_address($nets, $_SERVER['REMOTE_ADDR']);
	$counts = $is_visitor && !is_old($found['file']);
	if (strtolower($first) === 'not' || ($word === 'deny' && $has_visitor)) {
		if ($has_visitor && $counts) $found['kept_out'] = true;
		return;
	}
	// Some let in only Cloudflare, whose visitors have their own addresses here. A proxy of one's own lets in strangers, too.
	$proxy = filter_var($_SERVER['CAME_FROM'], FILTER_VALIDATE_IP, FILTER_FLAG_NO_PRIV_RANGE | FILTER_FLAG_NO_RES_RANGE);
	$for_others = $counts && $word !== 'deny' && $has_visitor === false && !have_address($nets, $proxy);
	$closes = preg_match('/^(deny from all|require all denied)$/i', "$word $first $second") ||
		($for_others && ($word === 'require' || !empty($found['denies_others'])));
	$to_nobody = $word === 'deny' || $closes || $for_others ||
		($is_visitor && preg_match('/^((from|ip|host) )?((none|local(host)?|127\.\S*|::1)( |$))+$/i', implode(' ', $words)));
	if ($for_others) $found['for_some'] = true;
	if ($in_files && preg_match('/^(valid-user|user|group)$/i', $first)) {
		$found['logins'] = $words;
	} elseif (($closes && empty($found['let_in'])) || !$to_nobody) { // in whichever order these lines are
		$found[$in_files ? 'file_closed' : 'closed'] = (bool)$closes;
		$found['let_in'] = !$closes;
		if ($in_files && !$closes) $found['others'] = $word;
	}
}

/** What a line says of where addresses lead. */
function read_way($word, $words, $uri, &$conditions, &$found) {
	list($first, $second, $third) = $words + array('', '', '');
	if ($word === 'rewriteengine') {
		$found['on'] = strtolower($first) === 'on';
	} elseif ($word === 'rewritebase') {
		$found['base'] = rtrim($first, '/') . '/';
	} elseif ($word === 'rewritecond') {
		$conditions[] = array($first, $second, read_flags($third));
	} elseif ($word === 'rewriterule') {
		$found['rules'][] = array($first, $second, read_flags($third), $conditions);
		$conditions = array();
	} elseif (strpos($word, 'redirect') === 0) {
		$redirect = read_redirect($word, $words + array(''), $uri);
		if ($redirect) $found['redirects'][] = $redirect;
	} elseif ($word === 'options' && preg_match('/(^|[ +-])multiviews/i', implode(' ', $words), $sign)) {
		$found['any_ending'] = $sign[1] !== '-';
	} elseif ($word === 'directoryindex') {
		$found['first_pages'] = $words;
	} elseif ($word === 'fallbackresource') {
		$found['page'] = $first === 'disabled' ? '' : $first;
	} elseif ("$word $first" === 'errordocument 404' && preg_match('/^\/[\w.\/-]*$/', $second)) { // not a mere message
		$found[preg_match('/\/index\.(php|html?)$/', $second) ? 'page' : 'missing_page'] = $second;
	}
}

/** What a .htaccess says about this address. */
function read_rules($file, $uri) {
	$found = array('file' => $file);
	$conditions = $sections = array();
	$text = is_file($file) ? ltrim(file_get_contents($file, false, null, 0, 1000000), "\xEF\xBB\xBF") : ''; // an editor's mark
	// Some keep out thousands of addresses: only those count that begin like the visitor's.
	$start = strtok($_SERVER['REMOTE_ADDR'], '.:') . '[.:]';
	$known = "/^\s*(<|Re(write|direct|quire\s+(?!not))|(Deny\s+from|Require\s+not\s+ip)\s+(all|.*\b$start)|Allow|Satisfy|Auth|" .
		'Options|Order|Dir|Fallback|Error)/i';
	foreach (preg_split('/[\r\n]+/', preg_replace('/\\\\\r?\n/', ' ', $text)) as $line) {
		if (!preg_match($known, $line)) continue;
		if (strpos(ltrim($line), '<') === 0) $line = rtrim($line, "> \t");
		preg_match_all('/(?|"((?:\\\\.|[^"])*)"|\'([^\']*)\'|((?:\\\\.|\S)+))/', $line, $words);
		$words = $words[1];
		$word = strtolower(array_shift($words));
		$first = $words ? $words[0] : '';
		$in_files = in_array('files', $sections, true);
		if (strpos($word, '</') === 0) {
			array_pop($sections);
		} elseif ($word[0] === '<') {
			$words += array('');
			$holds = is_for($word, $words, basename($uri)) ? true : false;
			if ($holds && strpos($word, '<files') === 0) {
				// Intruders leave files that close all scripts but theirs. Where these did nothing, nobody has missed a script.
				// But what is for all files is for the folder, and one that is closed may run its scripts.
				$is_for_scripts = preg_match('/\.php$/', $uri) && is_for($word, $words, 'any.php');
				$holds = !$is_for_scripts ? 'files' : (is_for($word, $words, 'a.x') ? true : 'scripts');
				$found['let_in'] = $found['denies_others'] = false;
			}
			$sections[] = $holds;
		} elseif (in_array(false, $sections, true)) {
			continue;
		} elseif (in_array('scripts', $sections, true)) {
			if (preg_match('/^(allow from all|require all granted)$/i', "$word " . implode(' ', $words))) $found['runs'] = true;
		} elseif ($word === 'order') {
			$found['denies_others'] = strtolower($first) === 'allow,deny';
		} elseif (in_array($word, array('deny', 'allow', 'require'))) {
			read_access($word, $words, $in_files, $found);
		} elseif ($word === 'satisfy') {
			$found['any'] = strtolower($first) === 'any';
		} elseif ($word === 'authtype') {
			$found['basic'] = strtolower($first) === 'basic';
		} elseif ($word === 'authuserfile') {
			$found['list'] = $first;
		} elseif (!$in_files) {
			read_way($word, $words, $uri, $conditions, $found);
		}
	}
	if (isset($found['kept_out'])) $found['file_closed'] = true; // whomever other lines let in
	return $found;
}

/** A password as "htpasswd" has it in a line that has this one. */
function hashed($password, $line) {
	if (strpos($line, '{SHA}') === 0) return '{SHA}' . base64_encode(sha1($password, true));
	if (!preg_match('/^\$apr1\$([^$]{0,8})/', $line, $found)) return crypt($password, $line);
	$salt = $found[1];
	$length = strlen($password);
	$hash = md5($password . $salt . $password, true);
	$text = "$password\$apr1\$$salt" . substr(str_repeat($hash, (int)($length / 16) + 1), 0, $length);
	for ($i = $length; $i > 0; $i >>= 1) $text .= $i & 1 ? "\0" : $password[0];
	$hash = md5($text, true);
	for ($i = 0; $i < 1000; $i++) {
		$text = ($i % 3 ? $salt : '') . ($i % 7 ? $password : '');
		$hash = md5($i & 1 ? $password . $text . $hash : $hash . $text . $password, true);
	}
	$mixed = "\0\0" . $hash[11];
	foreach (array(5, 15, 14, 13, 12) as $i => $last) $mixed .= $hash[4 - $i] . $hash[10 - $i] . $hash[$last];
	$letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';
	$own = './0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz';
	return "\$apr1\$$salt\$" . strtr(strrev(substr(base64_encode($mixed), 2)), $letters, $own);
}

class Address {
	const MISSING = '/.no-page';
	const CLOSED = '/.htaccess'; // which nginx shows nobody
	private $root;
	private $uri;
	private $query;
	private $folder; // the deepest that is there
	private $front_page; // the nearest index.php
	private $file; // what Apache takes it for: the path up to the first part that is no folder
	public $missing_page = ''; // the site's own for 404
	private $variables = array();
	private $in_rule = array(); // $0 to $9
	private $in_condition = array(); // %0 to %9

	function __construct($root, $uri, $query) {
		$this->root = $root;
		$this->uri = $uri;
		$this->query = $query;
		if (!empty($_SERVER['HTTPS'])) $this->variables['HTTPS'] = 'on';
		$_SERVER += array('HTTP_X_FORWARDED_PROTO' => $_SERVER['REQUEST_SCHEME']); // other hosters' servers have it
	}

	/** The address of the page that answers, with its query. */
	function page() {
		$asked = $this->uri;
		$rules = $this->rules();
		$this->front_page = $this->front_page();
		$stays = $this->follow(array('on' => true, 'rules' => $rules['redirects'], 'folder' => '', 'base' => '/'));
		// Apache reads the rules again for each new address.
		for ($i = 0; $stays && $i < 10; $i++) {
			$before = $this->uri;
			if (!$this->follow($rules) || $this->uri === $before) break;
			$rules = $this->rules();
			$this->variables['REDIRECT_STATUS'] = '200';
		}
		if ($this->uri === $asked && is_dir($this->root . $asked)) {
			foreach (array_reverse($rules['first_pages']) as $page) {
				if (strpos($page, '/') !== 0) $page = $asked . $page; // a program that lists files has one for all folders
				if (is_file($this->root . $page)) $this->uri = $page;
			}
			if ($this->uri === $asked && $asked !== '/') return self::CLOSED;
		}
		if ($this->uri === $asked && !is_file($this->root . $asked)) $this->uri = $this->usual_page($rules);
		$closed = isset($rules['file_closed']) ? $rules['file_closed'] : !empty($rules['closed']);
		if ($closed || $this->uri === self::CLOSED) return self::CLOSED;
		// Robots ask each WordPress for hundreds of scripts that were never there.
		$wordpress = preg_match('/^(.*)\/index\.php$/', $this->uri, $parts) && is_file("$this->root$parts[1]/wp-load.php");
		if ($wordpress && preg_match('/\.php$/', self::script($asked))) return self::MISSING;
		// nginx would ask for a missing one again, and takes no such characters.
		if (!file_exists($this->root . self::script($this->uri)) || preg_match('/[?\x00-\x1f]/', $this->uri))
			return $asked === '/' ? self::CLOSED : self::MISSING;
		return $this->uri . ($this->query === '' ? '' : "?$this->query");
	}

	/**
	 * Whether a .htaccess closes the page by its name, or a script by a rule. It may lie above the root, which is a folder of
	 * the site for an automatic subdomain. Rules with conditions don't count, but for those that name visitors' addresses: the
	 * others can be about a site's name of years ago.
	 */
	function is_closed($is_script) {
		$uri = self::script($this->uri);
		$this->file = $page = $this->root . $uri;
		$reads_rules = $is_script;
		$keeps_out = null; // what the nearest folder says
		$runs = false; // where scripts do in a closed one. Some lists of addresses hold all the same
		for ($folder = $page; ($is_script || $uri !== '/index.php') && strlen($folder) > 1;) {
			$folder = dirname($folder);
			$found = read_rules("$folder/.htaccess", $uri);
			if ($is_script && isset($found['redirects']) && $this->forbid($found['redirects'], $uri, '')) return true;
			if ($reads_rules && isset($found['rules'])) {
				$script = substr($page, strlen($folder) + 1);
				if (!empty($found['on']) && $this->forbid($found['rules'], $script, $found['file'])) return true;
				$reads_rules = false;
			}
			if (isset($found['file_closed']) || isset($found['logins'])) return !self::lets_in($found, $folder);
			$runs = $runs || isset($found['runs']);
			if ($keeps_out === null && isset($found['closed']))
				$keeps_out = $found['closed'] && (isset($found['for_some']) || !($runs || is_old($found['file'])));
		}
		return (bool)$keeps_out;
	}

	/** Whether a rule closes this script, and not nearly all. */
	private function forbid($rules, $script, $file) {
		for ($i = 0; $i < count($rules); $i++) {
			list($pattern, $target, $flags, $conditions) = $rules[$i];
			if (!$this->matches($script, $pattern, $flags, $this->in_rule)) continue;
			$closes = isset($flags['F']) || isset($flags['G']) || (isset($flags['R']) && $flags['R'] >= 400);
			// Those may come first whom it lets in. And some let in only the owner's address.
			$names_visitors = strpos(json_encode($conditions), '%{REMOTE_ADDR}') && !is_old($file);
			if ($conditions && (($closes ? !$names_visitors : $target !== '-') || !$this->allow($conditions))) continue;
			if ($closes) return $conditions || !preg_grep("\1$pattern\1", array('any.php', '/any.php', 'any/any.php'));
			if (isset($flags['S'])) $i += (int)$flags['S'];
			if (isset($flags['L']) || isset($flags['END'])) break;
		}
		return false;
	}

	/** Whoever is to log in does so here. */
	private static function lets_in($found, $folder) {
		if (!isset($found['logins'], $found['list']) || empty($found['basic'])) return empty($found['file_closed']);
		// Some addresses may need no password.
		if (isset($found['others']) && ($found['others'] === 'require' || !empty($found['any']))) return true;
		$list = $found['list'];
		// One that came along from another server lies below this folder, or one above, as it did there.
		for ($end = $list; $end && !is_file($list); $end = strstr(substr($end, 1), '/'))
			for ($place = $folder; strlen($place) > 1 && !is_file($list); $place = dirname($place)) $list = $place . $end;
		if (!is_file($list) || is_old($list)) return true;
		$_SERVER += array('PHP_AUTH_USER' => '', 'PHP_AUTH_PW' => '');
		foreach (file($list) as $line) {
			list($name, $hash) = explode(':', trim($line)) + array('', '');
			$is_meant = strtolower($found['logins'][0]) !== 'user' || in_array($name, $found['logins'], true);
			if ($is_meant && $name === $_SERVER['PHP_AUTH_USER'] && hashed($_SERVER['PHP_AUTH_PW'], $hash) === $hash) return true;
		}
		header('WWW-Authenticate: Basic realm="Password"', true, 401);
		exit('This page asks for a password.');
	}

	/** The rules of the nearest folder that has any. */
	private function rules() {
		$this->file = $this->root;
		$folder = '/';
		$found = array('on' => false, 'rules' => array(), 'folder' => '/', 'base' => '/', 'redirects' => array(), 'page' => '',
			'first_pages' => array('index.php'));
		foreach (explode('/', rtrim($this->uri, '/')) as $part) {
			if ($part !== '') $this->file .= "/$part";
			if (!is_dir($this->file)) break;
			if ($part !== '') $folder .= "$part/";
			$own = read_rules("$this->file/.htaccess", $this->uri);
			// WordPress writes its own only where it sees Apache. Those of a site around it aren't for its pages.
			if (is_file("$this->file/wp-load.php")) {
				$own += array('on' => true, 'rules' => array());
				$own['rules'] = array_merge(self::network_rules($this->file), $own['rules']);
			}
			if (isset($own['on']) || isset($own['rules']))
				$own += array('rules' => array(), 'folder' => $folder, 'base' => $folder);
			if (isset($own['redirects'])) $own['redirects'] = array_merge($own['redirects'], $found['redirects']);
			$found = $own + $found;
		}
		$this->folder = rtrim($folder, '/');
		$page = isset($found['missing_page']) ? $found['missing_page'] : '';
		if (is_file($this->root . $page)) $this->missing_page = $page;
		return $found;
	}

	/** Where a network of WordPress has its sites in folders, they share its files: /shop/wp-admin/ is /wp-admin/. */
	private static function network_rules($folder) {
		$config = is_file("$folder/wp-config.php") ? "$folder/wp-config.php" : dirname($folder) . '/wp-config.php';
		$has_folders = is_file($config) &&
			preg_match('/^\s*define\(\s*[\'"]SUBDOMAIN_INSTALL[\'"]\s*,\s*false/mi', file_get_contents($config));
		$is_missing = array(array('%{REQUEST_FILENAME}', '!-f', array()), array('%{REQUEST_FILENAME}', '!-d', array()));
		$rule = array('^[\w-]+/(wp-(content|admin|includes)/.*|[^/]+\.php)$', '$1', array('L' => ''), $is_missing);
		return $has_folders ? array($rule) : array();
	}

	/** Makes of the address what the rules say. False if Apache wouldn't read them again. */
	private function follow($found) {
		$rules = $found['on'] ? $found['rules'] : array();
		$address = $this->uri;
		$name = substr($address, strlen($found['folder']));
		$ends = false;
		for ($i = 0, $steps = 0; !$ends && $i < count($rules) && $steps < 10000; $i++, $steps++) {
			list($pattern, $target, $flags, $conditions) = $rules[$i];
			$this->in_condition = array();
			if (!$this->matches($name, $pattern, $flags, $this->in_rule) || !$this->allow($conditions)) {
				while (isset($rules[$i][2]['C'])) $i++;
				continue;
			}
			foreach (explode(',', isset($flags['E']) ? $flags['E'] : '') as $variable) {
				list($variable, $value) = explode(':', $this->fill($variable), 2) + array('', '');
				$this->variables[$variable] = $value;
			}
			list($path, $query) = preg_split('/\\\\?\?/', $target, 2) + array('', null); // some write "a\.php\?id=$1"
			$path = $target === '-' ? $address : $this->fill($path, isset($flags['R'], $flags['NE']));
			if (!preg_match('/^(\/|[a-z]+:\/\/)/i', $path)) $path = $found['base'] . $path;
			$status = self::status($flags, $path);
			if ($status >= 200 && $status < 400 && $this->stays_here($path)) continue;
			$address = strpos($path, "$this->root/") === 0 ? substr($path, strlen($this->root)) : $path;
			if ($query !== null || isset($flags['QSD'])) {
				$former = isset($flags['QSA']) ? $this->query : '';
				$this->query = trim($this->fill((string)$query, true) . "&$former", '&');
			}
			if ($status) {
				$this->answer($status, isset($flags['NE']) ? $address : self::encode($address));
				return false;
			}
			if ($target !== '-') {
				$address = self::tidy($address);
				$this->file = $this->root . $address;
				$name = strpos($address, $found['folder']) === 0 ? substr($address, strlen($found['folder'])) : $address;
			}
			if (isset($flags['S'])) $i += (int)$flags['S'];
			if (isset($flags['N'])) $i = -1;
			$ends = isset($flags['L']) || isset($flags['END']);
		}
		if ($address !== $this->uri) $this->uri = $this->usable_page($address);
		return !isset($flags['END']) || !$ends;
	}

	/**
	 * Rules may still name the folder where a site was made, or of which it is a copy: by index.php they mean the nearest.
	 * Pages that a program has kept can be packed or outdated, or have no ending to show that they are pages: it hands them out
	 * itself.
	 */
	private function usable_page($address) {
		$script = self::script($address);
		$folder = basename($script) === 'index.php' ? substr($script, 0, -9) : null;
		$is_front_page = $folder !== null && (strpos($this->front_page, $folder) === 0 || !is_file($this->root . $script));
		if (!$is_front_page && !preg_match('/cache\/.*(\.html|\/index$)/s', $address)) return $address;
		return $this->front_page . ($is_front_page ? substr($address, strlen($script)) : '');
	}

	/**
	 * Whether a redirect is passed over. Forms and payments would lose what they send. And all of a site is led to HTTPS or
	 * to another name in the panel: what a site has brought along could contradict that, and lead visitors to and fro for ever.
	 */
	private function stays_here($address) {
		// Phones ask for /.well-known/caldav by PROPFIND, Windows for its drives by OPTIONS. Browsers, which ask so whether a
		// page may use an address, follow none.
		$methods = array('GET', 'HEAD', 'PROPFIND', isset($_SERVER['HTTP_ACCESS_CONTROL_REQUEST_METHOD']) ? '' : 'OPTIONS');
		if (!in_array($_SERVER['REQUEST_METHOD'], $methods)) return true;
		return preg_match('/^https?:\/\/[^\/]*(.*)$/is', $address, $parts) && rawurldecode($parts[1]) === $this->uri &&
			(is_file($this->root . $this->front_page) || is_file("$this->root/index.html"));
	}

	/** Sends the visitor there, or shows him an error page. */
	private function answer($status, $address) {
		if ($status === 503) exit(header('X-Named-Page: @closed_for_now', true, 503)); // search engines forget what is missing
		$this->uri = $status === 403 ? self::CLOSED : self::MISSING;
		if ($status < 300 || $status > 399) return;
		if ($address[0] === '/') $address = "$_SERVER[REQUEST_SCHEME]://$_SERVER[HTTP_HOST]$address";
		header("Location: $address" . ($this->query === '' ? '' : "?$this->query"), true, $status);
		exit;
	}

	private function allow($conditions) {
		$met = false;
		foreach ($conditions as $condition) {
			list($text, $pattern, $flags) = $condition;
			$met = $met || $this->matches($this->fill($text), $pattern, $flags, $this->in_condition);
			if (isset($flags['OR'])) continue;
			if (!$met) return false;
			$met = false;
		}
		return true;
	}

	private function matches($text, $pattern, $flags, &$parts) {
		$tests = array('-f' => 'is_file', '-F' => 'is_file', '-d' => 'is_dir', '-e' => 'file_exists', '-s' => 'filesize',
			'-l' => 'is_link', '-h' => 'is_link', '-L' => 'is_link', '-x' => 'is_executable');
		$wanted = strpos($pattern, '!') !== 0;
		if (!$wanted) $pattern = substr($pattern, 1);
		if (isset($tests[$pattern])) return (bool)@$tests[$pattern]($text) === $wanted;
		if (strpos($pattern, '=') === 0) return ($text === trim(substr($pattern, 1), '"')) === $wanted;
		// No pattern has this character, so it can end one.
		$found = @preg_match("\1$pattern\1Ds" . (isset($flags['NC']) ? 'i' : ''), $text, $matched);
		if ($found && $wanted) $parts = $matched;
		return (bool)$found === $wanted;
	}

	/** Puts in what $1, %1 and %{NAME} stand for. */
	private function fill($text, $encoded = false) {
		return preg_replace_callback('/\\\\(.)|([$%])(\d)|%\{([^}]+)\}/', function ($found) use ($encoded) {
			if (isset($found[4])) return $this->variable($found[4]);
			if (!isset($found[3])) return $found[1];
			$parts = $found[2] === '$' ? $this->in_rule : $this->in_condition;
			$part = isset($parts[$found[3]]) ? $parts[$found[3]] : '';
			return $encoded ? self::encode($part) : $part;
		}, $text);
	}

	private function variable($name) {
		$values = $_SERVER;
		if (strpos($name, 'ENV:') === 0) {
			$name = substr($name, 4);
			$values = $this->variables;
		} elseif (strpos($name, 'HTTP:') === 0) {
			$name = 'HTTP_' . strtoupper(strtr(substr($name, 5), '-', '_'));
		} else {
			$values = array('REQUEST_FILENAME' => $this->file, 'SCRIPT_FILENAME' => $this->file, 'REQUEST_URI' => $this->uri,
				'QUERY_STRING' => $this->query, 'DOCUMENT_ROOT' => $this->root, 'HTTPS' => empty($_SERVER['HTTPS']) ? 'off' : 'on',
				'THE_REQUEST' => "$_SERVER[REQUEST_METHOD] $_SERVER[REQUEST_URI] $_SERVER[SERVER_PROTOCOL]") + $_SERVER;
		}
		return isset($values[$name]) ? $values[$name] : '';
	}

	/** The index.php in the nearest folder above. WordPress has empty ones in its own folders. */
	private function front_page() {
		// What has another ending than a page was a file.
		$was_file = preg_match('/\.(?!(html?|xml|xsl|kml|txt|json)$)[^.\/]*$/', $this->uri);
		$folder = $was_file ? '' : preg_replace('/\/wp-.*/s', '', $this->folder);
		while ($folder !== '' && !self::has_pages("$this->root$folder/index.php"))
			$folder = substr($folder, 0, strrpos($folder, '/'));
		return "$folder/index.php";
	}

	/** Not if it only leads visitors up, or does nothing: shops have one in each folder, and a category called "tools". */
	private static function has_pages($script) {
		if (!is_file($script)) return false;
		$code = preg_replace('~/\*.*?\*/|//[^\n]*~s', '', file_get_contents($script, false, null, 0, 4000));
		return !preg_match('/^\s*(<\?php\s+((header\([^;]*\)|(exit|die)(\(\))?);\s*)*(\?>\s*)?)?$/i', $code);
	}

	/** Where no rule leads elsewhere: the front page, as applications need it, unless the rules name pages. */
	private function usual_page($found) {
		foreach (empty($found['any_ending']) ? array() : array('.php', '.html', '.htm') as $ending)
			if (is_file($this->file . $ending))
				return substr($this->file . $ending . substr($this->root . $this->uri, strlen($this->file)), strlen($this->root));
		if ($found['page'] !== '') return self::tidy("/$found[page]");
		if ($this->missing_page !== '' && !$found['on']) return self::MISSING;
		$targets = '';
		foreach ($found['on'] ? $found['rules'] : array() as $rule)
			if (!isset($rule[2]['R']) && !strpos($rule[1], '://')) $targets .= " $rule[1]";
		// Where a site shows only its folder "public", as GLPI does, index.php runs the scripts beside that.
		$script = self::script($this->uri);
		$is_missing_script = preg_match('/\.php$/', $script) && !is_file(dirname($this->root) . $script);
		// PrestaShop's rules are only for the shop's name, and may be for a former one.
		$names_pages = $is_missing_script || preg_match('/^(?!.*index\.php).*\.(php|html?)\b/', $targets);
		// Shops such as OpenCart and Magento let no missing picture start their front page, which takes them long. But where the
		// rules are for another name, index.php may be what makes the pictures. It makes Nextcloud's styles, which has
		// "ErrorDocument 404 /" for them.
		$is_made = isset($found['missing_page']) && is_dir($this->root . $found['missing_page']);
		$is_left_out = !$is_made && strpos($targets, 'index.php') && !strpos(serialize($found['rules']), '%{HTTP_HOST}') &&
			preg_match('/\.(css|gif|ico|jpe?g|js|png|svg|webp)$/i', $this->uri);
		$is_wordpress = is_file($this->root . dirname($this->front_page) . '/wp-load.php');
		return ($names_pages || $is_left_out) && !$is_wordpress ? self::MISSING : $this->front_page;
	}

	/** What a rule answers by itself. 0 if it names another page. */
	private static function status($flags, $path) {
		if (isset($flags['F'])) return 403;
		if (isset($flags['G']) || isset($flags['P'])) return 404;
		if (!isset($flags['R']) && $path[0] === '/') return 0;
		return isset($flags['R']) && (int)$flags['R'] ? (int)$flags['R'] : 302;
	}

	/** Without what follows its name. */
	private static function script($address) {
		return preg_replace('/(\.ph(p\d*|tml))\/.*/s', '$1', $address);
	}

	/** "/a/../b" is "/b". */
	private static function tidy($path) {
		do $path = preg_replace('/\/(?!\.\.\/)[^\/]+\/\.\.(?=\/|$)|\/\.?(?=\/)/', '', $path, -1, $changes);
		while ($changes);
		return $path;
	}

	private static function encode($text) {
		return preg_replace_callback('/[^\w\/:=.,;@!$()*~-]+/', function ($found) {
			return rawurlencode($found[0]);
		}, $text);
	}
}

error_reporting(0); // a warning would go to the visitor, in place of the answer
$asked = $_SERVER['DOCUMENT_URI'];
$is_script = preg_match('/\.ph(p\d*|tml)$/', $asked) && is_file($_SERVER['DOCUMENT_ROOT'] . $asked);
if ($is_script) header('X-Named-Page: @php'); // so it runs also when this one fails
$folder = preg_replace('/index\.php$/', '', $asked);
$htaccess = "$_SERVER[DOCUMENT_ROOT]$folder.htaccess";
$has_rules = $is_script && is_file($htaccess) && !is_old($htaccess);
$is_first = $has_rules && rawurldecode(strtok($_SERVER['REQUEST_URI'], '?')) === $folder;
$whole = $is_first ? $folder : $asked . $_SERVER['BEHIND_SCRIPT'];
$address = new Address($_SERVER['DOCUMENT_ROOT'], $whole, $_SERVER['QUERY_STRING']);
// "/index.php/contact" and "/index.php?id=7" can be addresses of the site's former program, which lead elsewhere.
if (!$is_script || $has_rules) $page = $address->page();
// A script that is there answers, but for a first page in whose place another one is named.
if ($is_script && !($is_first && strpos($page, "{$folder}index.") !== 0 && strpos($page, '/.') !== 0)) {
	$page = '@php';
	$address = new Address($_SERVER['DOCUMENT_ROOT'], $asked, $_SERVER['QUERY_STRING']);
}
if ($address->is_closed($page === '@php')) $page = Address::CLOSED;
// nginx asks again for what it doesn't reach: his scripts can read more than the web server.
if ($page === $_SERVER['NAMED_BEFORE'] && $page !== Address::MISSING) $page = Address::CLOSED;
if ($page === Address::MISSING) $page .= $address->missing_page;
header_remove(); // a session's, where all scripts begin one
header('Content-Type:'); // it would be that of the page
header("X-Named-Page: $page");
header('X-Accel-Redirect: @named_page');
