// What the page may ask of the Telegram library, which can write logs and read and write files.
import type { PathGuard } from './path-guard';
import { isJsonRecord } from './wire';
import type { JsonRecord } from './wire';

export const MAX_PACKAGED_VERBOSITY = 1;
const MAX_DEPTH = 64;
const LANGUAGES_PATH = 'language_pack_database_path';
/** The records that make the library read a file, with the member that names it. */
const FILES = new Map<unknown, string>([
  ['inputFileLocal', 'path'],
  ['inputFileGenerated', 'original_path'],
  ['draftMessageContentVideoNote', 'file_path'],
  ['draftMessageContentVoiceNote', 'file_path'],
]);

/**
 * Whether a record could mean something else to the library than to this guard: the binding sends a member "_" as "@type" and
 * follows a "__proto__", and the library takes a number for the name of a type.
 */
function disguised(value: unknown, depth = 0): boolean {
  if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return false;
  if (Array.isArray(value)) return value.some((one) => disguised(one, depth + 1));
  const record = value as JsonRecord;
  if (Object.hasOwn(record, '_') || Object.hasOwn(record, '__proto__')) return true;
  if (Object.hasOwn(record, '@type') && typeof record['@type'] !== 'string') return true;
  return Object.values(record).some((one) => disguised(one, depth + 1));
}

/** Whether the library would keep its texts in a database wherever the request says. */
function placesLanguages(request: JsonRecord): boolean {
  const { '@type': type, name } = request;
  if (type === 'getLanguagePackString') return Object.hasOwn(request, LANGUAGES_PATH);
  // It drops control characters from an option's name.
  return type === 'setOption' && typeof name === 'string' && name.replaceAll(/[^a-z_]/g, '') === LANGUAGES_PATH;
}

export const verbosityTooHigh = (request: JsonRecord, packaged: boolean): boolean =>
  packaged && !(typeof request['new_verbosity_level'] === 'number' && request['new_verbosity_level'] <= MAX_PACKAGED_VERBOSITY);

/** Whether a file that the library may not read is named anywhere in the value, or the value is nested too deeply to tell. */
export function badFile(value: unknown, guard: Pick<PathGuard, 'readable'>, depth: number): boolean {
  if (depth > MAX_DEPTH) return true;
  if (Array.isArray(value)) return value.some((one) => badFile(one, guard, depth + 1));
  if (!isJsonRecord(value)) return false;
  const type = value['@type'];
  const file = FILES.get(type);
  // A file that is made from nothing has an empty path.
  const fromNothing = type === 'inputFileGenerated' && value['original_path'] === '';
  if (file && !fromNothing && !guard.readable(value[file])) return true;
  return Object.values(value).some((one) => badFile(one, guard, depth + 1));
}

/** Nested so deeply that it can't be followed to its end. */
export const tooDeep = (value: unknown): boolean => badFile(value, { readable: () => true }, 0);

/** Why a request may not go to the library, or null. */
export function refusal(request: JsonRecord, guard: PathGuard, packaged: boolean): string | null {
  const type = request['@type'];
  if (disguised(request) || type === 'setLogStream') return 'Not allowed';
  if (type === 'setLogVerbosityLevel' && verbosityTooHigh(request, packaged)) return 'Not allowed';
  if (type === 'setTdlibParameters' && !(guard.inData(request['database_directory']) && guard.inData(request['files_directory'])))
    return 'Directory not allowed';
  if (placesLanguages(request)) return 'Directory not allowed';
  return badFile(request, guard, 0) ? 'File not allowed' : null;
}

/** Whether a request may run at once, without a client. */
export function isAllowedExecute(request: unknown, packaged: boolean): boolean {
  if (!isJsonRecord(request) || disguised(request) || tooDeep(request)) return false;
  const stream = request['log_stream'];
  switch (request['@type']) {
    case 'getPushReceiverId':
      return true;
    case 'setLogVerbosityLevel':
      return !verbosityTooHigh(request, packaged);
    case 'setLogStream':
      return isJsonRecord(stream) && stream['@type'] === 'logStreamEmpty';
    default:
      return false;
  }
}
