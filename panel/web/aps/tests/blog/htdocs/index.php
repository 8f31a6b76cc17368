<?php
$db = new mysqli(...require 'config.php');
echo $db->query('SELECT text FROM about')->fetch_row()[0];
