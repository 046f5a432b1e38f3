// The doors of the house: who may import whom. A message names what to use instead.
const page = {
  regex: '^(node:|electron$|(\\.\\./)+desktop/src/)',
  message: 'The page reaches the shell only through mobile/src/desktop (`bridge()`).',
};
const standins = { regex: '(^|/)(standins|tests)/', message: 'The product never knows its stand-ins and its tests.' };
const react = {
  regex: '^react(-dom)?(/|$)',
  message: 'Logic runs without React: keep state in a store and let the screen read it (ui/use-store).',
};
/** Rooms on a higher floor. Their types may come down. */
const above = (rooms, message) => ({ regex: `^(\\.\\./)+(${rooms})(/|$)`, allowTypeImports: true, message });
const features = 'chats|calls|telegram|instagram';
const app = above('app', "Only the page's entry knows `app`: the services come from core/services.");
const frame = above(
  'ui/desktop|desktop-shell',
  'The frame knows the features, not the other way round: `nav`, the stack and the rows lie in `ui`.',
);
const insides = {
  group: features.split('|').flatMap((name) => [`**/../${name}/**`, `!**/../${name}/screens`]),
  message: 'Other features are reached by what their index files offer: the folder its logic, `screens` its screens.',
};
const kitKnowsNoFeature = above(
  `${features}|tg-core|ig-core|desktop/[a-z-]+/`,
  'The kit knows no feature: take what differs as a property.',
);
// From here the frame is one folder away, and `../desktop` is the bridge.
const kitKnowsNoFrame = { ...frame, regex: '^(\\./desktop|(\\.\\./)+ui/desktop)(/|$)' };
const coresKnowNoScreens = above(`ui|${features}`, 'Cores know no screens: offer a store or a callback, and let the screen use it.');

/** Later overrides replace the rule as a whole, so each room lists all of its closed doors. */
const doors = (files, patterns, paths = []) => ({
  files,
  rules: { 'no-restricted-imports': ['error', { patterns: [standins, ...patterns], paths }] },
});

const onlyTheHost = {
  name: 'electron',
  importNames: ['ipcMain'],
  message: 'Only bridge-host registers channels: add an operation to `BridgeDeps`.',
};
const diskAsItIs = {
  name: 'node:fs/promises',
  allowTypeImports: true,
  message: "The runtime's own `fs` takes a user's file named *.asar for a folder: use files/disk.",
};
const shellKnowsNoPage = { regex: '(^|/)mobile/', message: 'The shell knows nothing of the page: it takes plain values over the bridge.' };

export default {
  plugins: ['typescript', 'unicorn', 'oxc', 'import', 'react', 'promise'],
  categories: { correctness: 'error' },
  ignorePatterns: [
    'desktop/shell',
    'desktop/dist',
    'desktop-releases',
    'desktop/renderer',
    'desktop/src/generated',
    'standins/dist',
    '/look',
  ],
  rules: {
    eqeqeq: 'error',
    'import/no-cycle': 'error',
    'no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_' }],
    'no-var': 'error',
    'prefer-const': 'error',
    'typescript/consistent-type-imports': 'error',
    'typescript/no-explicit-any': 'error',
    'react/rules-of-hooks': 'error',
    'react/exhaustive-deps': 'off',
  },
  overrides: [
    doors(['desktop/src/**'], [shellKnowsNoPage], [onlyTheHost]),
    doors(['desktop/src/files/**'], [shellKnowsNoPage], [onlyTheHost, diskAsItIs]),
    // The pill is a window of its own with one channel of its own.
    doors(['desktop/src/bridge/bridge-host.ts', 'desktop/src/window/pill.ts'], [shellKnowsNoPage]),
    doors(['mobile/src/**'], [{ regex: '', message: 'This folder is no room yet: give it its floor here and in ARCHITECTURE.md.' }]),
    // The page's floors, from the top down.
    doors(['mobile/src/app/**'], [page, insides]),
    doors(['mobile/src/ui/desktop/**'], [page, insides, app]),
    doors([`mobile/src/{${features.replaceAll('|', ',')}}/**`], [page, insides, app, frame]),
    doors(['mobile/src/ui/*'], [page, app, kitKnowsNoFeature, kitKnowsNoFrame]),
    doors(['mobile/src/i18n/**', 'mobile/src/desktop/**'], [page, app, above(`ui|${features}`, 'Texts and the bridge know no screens.')]),
    doors(['mobile/src/desktop/bridge.ts'], []),
    doors(['mobile/src/{core,tg-core,ig-core}/**'], [page, react, app, coresKnowNoScreens]),
    doors(
      ['mobile/src/crypto/**'],
      [page, react, { regex: '^(\\.\\./)+[a-z]', message: 'The encryption core knows nobody: take what you need as an argument.' }],
    ),
    // Tests may look behind every door.
    { files: ['**/*.test.{ts,tsx}', 'tests/**'], rules: { 'no-restricted-imports': 'off' } },
  ],
};
