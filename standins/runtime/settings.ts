// The settings of the simulated Electron. Tests and the start script pass them as JSON in one environment variable.

export const SETTINGS = 'TESSARINE_STANDIN';

export interface Certificate {
  key: string;
  cert: string;
  /** The value for `--ignore-certificate-errors-spki-list`. */
  spki: string;
}

export interface Settings {
  /** Replaces the user's home folder and contains all profiles. */
  home?: string;
  /** Hosts ("chat.example:443") and the loopback ports that answer for them. Every other host is out of reach. */
  sites?: Record<string, number>;
  /** Created for each run if missing. Tests that start the app often share one. */
  certificate?: Certificate;
  /** The simulated `process.platform`. Paths keep the form of this machine's system. */
  platform?: string;
  packaged?: boolean;
  /** The path of an installed app's program. */
  exe?: string;
  /** The folder with replacements for the system's tools, such as `codesign`. */
  tools?: string;
  locale?: string;
  keyStore?: boolean;
  /** Whether Touch ID is available (macOS). */
  touchId?: boolean;
  /** A WAV file that the microphone plays in a loop. */
  microphone?: string;
  /** Delays the first page until the test sends "go". */
  hold?: boolean;
  /** Opens a visible window. Dialogs are shown in its page. */
  person?: boolean;
  /** For machines without a display: shows the windows in any browser. The address is printed in the terminal. */
  view?: boolean;
}

export const settings: Settings = JSON.parse(process.env[SETTINGS] ?? '{}') as Settings;

// Set before any other module reads it.
if (settings.platform) Object.defineProperty(process, 'platform', { value: settings.platform });

/** Whether the simulated system is one of these. Electron's members for one system are missing on the others. */
export const on = (...platforms: string[]): boolean => platforms.includes(process.platform);
