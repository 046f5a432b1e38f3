import { bridge } from './bridge';

export * from '../core/limits';

const shell = bridge();

/** The site's origin, without a trailing slash. */
export const BASE_URL = shell.baseUrl;
export const APP_VERSION = shell.version;
export const userAgent = (version = APP_VERSION, platform = bridge().platform): string => `TessarineDesktop/${version} (${platform})`;
