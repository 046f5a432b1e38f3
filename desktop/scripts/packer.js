// The settings of electron-builder. Each system has a complete list of files: with only exclusions, the whole repository would be packed.
import { ENTITLEMENTS, sign } from './mac-sign.js';
import { shellConfig } from './shell-config.js';

const { APP_ID, DEFAULT_BASE_URL, PRODUCT_NAME, PROTOCOL, UPDATES_PATH } = await shellConfig();

// The packager replaces "${arch}" by the app's processor. "${platform}" would be the machine that builds.
const files = (target) => [
  'package.json',
  'desktop/shell/**',
  'desktop/renderer/**',
  '!**/*.{map,d.ts,flow,md}',
  // The bundles already contain all other packages. Each app has the native files of its own system and processor only.
  '!node_modules/!(tdl|@prebuilt-tdlib|node-gyp-build|debug|ms)/**',
  '!node_modules/tdl/addon/**',
  `!node_modules/@prebuilt-tdlib/!(${target})/**`,
  `!node_modules/tdl/prebuilds/!(${target.replace('-glibc', '')})/**`,
];

export const packer = {
  appId: APP_ID,
  productName: PRODUCT_NAME,
  directories: { output: 'desktop/dist', buildResources: 'desktop/build' },
  // macOS opens the app only for links with a scheme that is declared here.
  protocols: { name: PRODUCT_NAME, schemes: [PROTOCOL] },
  // The native add-ons are already built.
  npmRebuild: false,
  asarUnpack: ['node_modules/@prebuilt-tdlib/**', 'node_modules/tdl/prebuilds/**'],
  // Nothing is uploaded. This entry creates the settings file that the installed app's update client needs.
  publish: { provider: 'generic', url: new URL(UPDATES_PATH, DEFAULT_BASE_URL).href },
  electronFuses: {
    // Protects the login on the disk. Don't turn it off again: encrypted cookies could no longer be read.
    enableCookieEncryption: true,
    runAsNode: false,
    enableNodeOptionsEnvironmentVariable: false,
    enableNodeCliInspectArguments: false,
    enableEmbeddedAsarIntegrityValidation: true,
    onlyLoadAppFromAsar: true,
  },
  // Runs before the disk image and the archive are made.
  afterSign: (context) => sign(context),
  mac: {
    // An ad-hoc signature. Without this line the packager signs nothing, although it has changed the program.
    identity: '-',
    entitlements: ENTITLEMENTS,
    entitlementsInherit: ENTITLEMENTS,
    // Texts that macOS shows when it asks the user. Without the first one, it may block the local network without asking.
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
    // This helper installs with administrator rights. Without it, a forged feed can't ask for them.
    packElevateHelper: false,
  },
  linux: { target: 'dir', files: files('linux-${arch}-glibc') },
};
