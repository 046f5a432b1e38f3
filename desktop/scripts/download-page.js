// The page from which people download the installers. The site's policy forbids inline scripts and styles.
import { readFileSync } from 'node:fs';
import { ukrainian } from './download-page/texts.js';

const part = (name) => readFileSync(new URL(`./download-page/${name}`, import.meta.url), 'utf8');

const escaped = (value) => String(value).replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');

/** Returns a text in both languages. The style sheet shows only the one in the page's language. */
function text(english) {
  const other = ukrainian[english];
  if (other === undefined) throw new Error(`The download page has no Ukrainian for "${english}".`);
  return `<span lang="en">${escaped(english)}</span><span lang="uk">${escaped(other)}</span>`;
}

const drawing = (paths, kind = 'line') => `<svg class="${kind}" viewBox="0 0 24 24" aria-hidden="true">${paths}</svg>`;

const APPLE = drawing(
  '<path d="M12 7.2c1.1 0 2.300-1 3.900-1 1.900 0 3.400.9 4.200 2.200-3.400 2-2.800 6.500.6 7.900-.9 2.500-2.600 5.200-4.600 5.200-1.500 0-2.200-.9-4.100-.9s-2.700.9-4.200.9C5.300 21.500 3 17 3 13c0-4.300 2.700-6.800 5.300-6.800 1.500 0 2.700 1 3.700 1z"/><path d="M15.600 2c.2 2-1.700 4.200-3.800 4.100C11.600 4.200 13.500 2.200 15.600 2z"/>',
  'solid',
);
const WINDOW = drawing(
  '<path d="M3 3h8.500v8.500H3zM12.500 3H21v8.500h-8.500zM3 12.500h8.500V21H3zM12.500 12.500H21V21h-8.500z"/>',
  'solid',
);

const ENTRIES = [
  { tag: 'mac-arm64', fits: /mac-arm64\.dmg$/, system: 'macOS', logo: APPLE, line: 'Apple Silicon: M1 and later' },
  { tag: 'mac-x64', fits: /mac-x64\.dmg$/, system: 'macOS', logo: APPLE, line: 'Intel processor' },
  { tag: 'windows', fits: /Setup.*\.exe$/, system: 'Windows', logo: WINDOW, line: 'Windows 10 and 11' },
];

function download({ tag, fits, system, logo, line }, files) {
  const name = Object.keys(files).find((each) => fits.test(each));
  if (name === undefined) return '';
  return `
        <li>
          <a class="entry" href="${escaped(encodeURIComponent(name))}" data-system="${tag}" download>
            ${logo}
            <span class="name"><strong>${system}</strong> <span class="line">${text(line)}</span></span>
            <span class="size">${Math.round(files[name].size / 1048576)} MB</span>
          </a>
        </li>`;
}

const FEATURES = [
  ['<path d="M4 5h16v11H9l-5 4z"/>', 'Its own window', 'Chats without a browser tab, in the tray when closed.'],
  [
    '<path d="M6 16V10a6 6 0 0 1 12 0v6l2 2H4zM10 21h4"/>',
    'Notifications and sound',
    'System notifications, an unread counter on the icon.',
  ],
  ['<path d="M20 12a8 8 0 1 1-2.500-5.800M20 3v5h-5"/>', 'Updates itself', 'A new version installs from a question in the app.'],
  ['<path d="M5 11h14v10H5zM8 11V7a4 4 0 0 1 8 0v4"/>', 'The same encryption', 'Keys stay on your computer, as on the site.'],
];

const feature = ([paths, title, sentence]) => `
        <li>${drawing(paths)}<h3>${text(title)}</h3><p>${text(sentence)}</p></li>`;

const FIRST_START = [
  [
    'mac',
    'macOS',
    'Open the downloaded disk image and drag Tessarine into Applications. It needs macOS 13 or later.',
    'Open it from Applications. If macOS says that the developer cannot be verified, allow it under System Settings, Privacy & Security, “Open Anyway”. On macOS 13 and 14, open it from the app’s context menu instead.',
    'Allow notifications when the app asks.',
  ],
  [
    'windows',
    'Windows',
    'Run the downloaded installer. It needs no administrator rights.',
    'If “Windows protected your PC” appears, choose “More info” and then “Run anyway”.',
    'The app starts by itself and stays in the tray.',
  ],
];

const steps = ([tag, system, ...all]) => `
        <details data-steps="${tag}">
          <summary>${system}</summary>
          <ol>${all.map((step) => `<li>${text(step)}</li>`).join('')}</ol>
        </details>`;

const NOTE =
  'The system asks once: the app is shared within the team and does not go through Apple’s or Microsoft’s store review. Later versions install themselves.';

const page = (version, files) => `<!doctype html>
<html lang="en" translate="no">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <meta name="color-scheme" content="dark light">
    <meta name="robots" content="noindex">
    <meta name="google" content="notranslate">
    <title>Tessarine for your computer</title>
    <link rel="icon" type="image/png" sizes="32x32" href="/images/favicon-32.png">
    <link rel="stylesheet" href="download.css">
    <script src="download.js" defer></script>
  </head>
  <body>
    <header>
      <a href="/" aria-label="Tessarine">
        <img class="on-dark" src="/images/logo.png" width="183" height="36" alt="">
        <img class="on-light" src="/images/logo-light.png" width="183" height="36" alt="">
      </a>
      <span class="version">${escaped(version)}</span>
    </header>
    <main>
      <section class="hero">
        <img src="/images/app-192.png" width="96" height="96" alt="">
        <h1>${text('Tessarine for your computer')}</h1>
        <p>${text('The team’s encrypted messenger as an application for macOS and Windows.')}</p>
        <a class="main" id="main" href="#downloads">${text('Download')}</a>
        <p class="hint" id="hint">${text('Choose your system below.')}</p>
      </section>
      <ul class="downloads" id="downloads">${ENTRIES.map((entry) => download(entry, files)).join('')}
      </ul>
      <ul class="features">${FEATURES.map(feature).join('')}
      </ul>
      <section class="start">
        <h2>${text('First start')}</h2>${FIRST_START.map(steps).join('')}
        <p>${text(NOTE)}</p>
      </section>
    </main>
    <footer><a href="/chat">${text('← Back to Tessarine')}</a></footer>
  </body>
</html>
`;

/** The page's files by their names. */
export const downloadPage = (version, files) => ({
  'index.html': page(version, files),
  'download.js': part('download.js'),
  'download.css': part('download.css'),
});
