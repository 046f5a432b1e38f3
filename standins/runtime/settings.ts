// What a run on the stand-in may be told, in one environment variable. Tests write it, the stand-in reads it.

export const SETTINGS = 'TESSARINE_STANDIN';

export interface Certificate {
  key: string;
  cert: string;
  /** What `--ignore-certificate-errors-spki-list` takes. */
  spki: string;
}

export interface Settings {
  /** The folder of all profiles, in place of the user's own. */
  home?: string;
  /** Hosts ("chat.example:443") and the loopback ports that answer for them. Every other host is out of reach. */
  sites?: Record<string, number>;
  /** Made anew when missing. A test's many starts share one. */
  certificate?: Certificate;
  /** What `process.platform` says. Paths stay those of this machine. */
  platform?: string;
  packaged?: boolean;
  /** Where an installed app's program lies. */
  exe?: string;
  /** The folder of what stands for the system's tools. */
  tools?: string;
  locale?: string;
  keyStore?: boolean;
  /** Whether a fingerprint can be asked for (macOS). */
  touchId?: boolean;
  /** A WAV file that the microphone hears, again and again. */
  microphone?: string;
  /** Nothing loads before the test says so. */
  hold?: boolean;
  /** A window that a person looks at, with questions answered in it. */
  person?: boolean;
  /** The same without a display: any browser shows the windows, at an address that the terminal names. */
  view?: boolean;
}

export const settings: Settings = JSON.parse(process.env[SETTINGS] ?? '{}') as Settings;

// Before any module asks.
if (settings.platform) Object.defineProperty(process, 'platform', { value: settings.platform });

/** Members that belong to one system are missing on the others. */
export const on = (...platforms: string[]): boolean => platforms.includes(process.platform);
