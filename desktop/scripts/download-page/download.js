// Shows the page in the reader's language and offers the installer of this computer.
if (/^(uk|ru)\b/i.test(navigator.language)) {
  document.documentElement.lang = 'uk';
  document.title = document.querySelector('h1 [lang=uk]').textContent;
}

async function ownSystem() {
  const agent = navigator.userAgent;
  if (agent.includes('Windows')) return 'windows';
  if (!/Macintosh|Mac OS X/.test(agent) || /iPhone|iPad/.test(agent)) return null;
  try {
    const { architecture } = await navigator.userAgentData.getHighEntropyValues(['architecture']);
    return architecture === 'x86' ? 'mac-x64' : 'mac-arm64';
  } catch {
    // Safari and Firefox don't tell the processor.
    return 'mac-arm64';
  }
}

ownSystem().then((system) => {
  const entry = system && document.querySelector(`[data-system="${system}"]`);
  if (!entry) return;
  entry.classList.add('own');
  const main = document.getElementById('main');
  main.href = entry.href;
  main.download = '';
  const known = [...entry.querySelectorAll('strong, .line, .size')].map((part) => part.cloneNode(true));
  document.getElementById('hint').replaceChildren(...known);
  document.querySelector(`[data-steps="${system === 'windows' ? 'windows' : 'mac'}"]`).open = true;
});
