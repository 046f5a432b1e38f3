// How the packager makes an installed app. Each system lists its files whole: a list of exclusions alone would take in the whole repository.
import { ENTITLEMENTS, sign } from './mac-sign.js';
import { shellConfig } from './shell-config.js';

const { APP_ID, DEFAULT_BASE_URL, PRODUCT_NAME, PROTOCOL, UPDATES_PATH } = await shellConfig();

// "${arch}" is the packager's own; its "${platform}" would be the machine that builds.
const files = (target) => [
  'package.json',
  'desktop/shell/**',
  'desktop/renderer/**',
  '!**/*.{map,d.ts,flow,md}',
  // All else from there is in the bundles already. Each app carries the native files of its own system and processor only.
  '!node_modules/!(tdl|@prebuilt-tdlib|node-gyp-build|debug|ms)/**',
  '!node_modules/tdl/addon/**',
  `!node_modules/@prebuilt-tdlib/!(${target})/**`,
  `!node_modules/tdl/prebuilds/!(${target.replace('-glibc', '')})/**`,
];

export const packer = {
  appId: APP_ID,
  productName: PRODUCT_NAME,
  directories: { output: 'desktop/dist', buildResources: 'desktop/build' },
  // macOS hands the app only the links that are declared here.
  protocols: { name: PRODUCT_NAME, schemes: [PROTOCOL] },
  // The add-ons come built.
  npmRebuild: false,
  asarUnpack: ['node_modules/@prebuilt-tdlib/**', 'node_modules/tdl/prebuilds/**'],
  // Nothing is uploaded. Without it the installed app has no settings for its update client.
  publish: { provider: 'generic', url: new URL(UPDATES_PATH, DEFAULT_BASE_URL).href },
  electronFuses: {
    // The login lies on the disk. Cookies once written so can't be read without it: it stays.
    enableCookieEncryption: true,
    runAsNode: false,
    enableNodeOptionsEnvironmentVariable: false,
    enableNodeCliInspectArguments: false,
    enableEmbeddedAsarIntegrityValidation: true,
    onlyLoadAppFromAsar: true,
  },
  // Before the disk image and the archive are made.
  afterSign: (context) => sign(context),
  mac: {
    // An ad-hoc signature. Without this line the packager signs nothing, though it has changed the program.
    identity: '-',
    entitlements: ENTITLEMENTS,
    entitlementsInherit: ENTITLEMENTS,
    // What macOS says when it asks the user. Without the first one it may refuse every address of the local network unasked.
    extendInfo: {
      NSLocalNetworkUsageDescription: `${PRODUCT_NAME} reaches your organisation’s server and the others in a call over the local network.`,
      NSMicrophoneUsageDescription: `${PRODUCT_NAME} uses the microphone in calls and for voice and video messages.`,
      NSCameraUsageDescription: `${PRODUCT_NAME} uses the camera in video calls and for video messages.`,
    },
    target: ['dmg', 'zip'],
    artifactName: '${productName}-${version}-mac-${arch}.${ext}',
    files: files('darwin-${arch}'),
  },
  win: { target: 'nsis', files: files('win32-${arch}') },
  nsis: {
    artifactName: '${productName}-Setup-${version}.${ext}',
    // Whoever writes the feed could otherwise ask for administrator rights.
    packElevateHelper: false,
  },
  linux: { target: 'dir', files: files('linux-${arch}-glibc') },
};
