<?php
// The web server tells it.
$cfg['blowfish_secret'] = $_SERVER['PHPMYADMIN_SECRET'] ?? $cfg['blowfish_secret'];
