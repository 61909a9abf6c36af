<?php
// Gives "php -S" the paths that Wikimedia's sites have: /wiki/Title, /w/api.php, and files under /wikipedia/commons/.
$path = rawurldecode(parse_url($_SERVER['REQUEST_URI'], PHP_URL_PATH));

if (str_starts_with($path, '/wikipedia/commons/')) {
    $file = getenv('WIKI_FOLDER') . '/images/' . substr($path, strlen('/wikipedia/commons/'));
    if (str_contains($path, '..') || !is_file($file)) {
        http_response_code(404);
    } else {
        header('Content-Type: ' . mime_content_type($file));
        readfile($file);
    }
    return;
}

$script = $path === '/w/api.php' ? 'api.php' : 'index.php';
$_SERVER['SCRIPT_NAME'] = $_SERVER['PHP_SELF'] = "/w/$script";
chdir('/usr/share/mediawiki');
require $script;
