// Checks the page's requests to TDLib, which could otherwise read and write any file.
import type { PathGuard } from './path-guard';
import { isJsonRecord } from './wire';
import type { JsonRecord } from './wire';

export const MAX_PACKAGED_VERBOSITY = 1;
const MAX_DEPTH = 64;
const LANGUAGES_PATH = 'language_pack_database_path';
/** Objects that make TDLib read a file, with the field that holds its path. */
const FILES = new Map<unknown, string>([
  ['inputFileLocal', 'path'],
  ['inputFileGenerated', 'original_path'],
  ['draftMessageContentVideoNote', 'file_path'],
  ['draftMessageContentVoiceNote', 'file_path'],
]);

/**
 * Whether TDLib could read a request differently from this check. `tdl` sends a field "_" as "@type" and follows "__proto__", and TDLib
 * accepts a number as a type.
 */
function isAmbiguous(value: unknown, depth = 0): boolean {
  if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return false;
  if (Array.isArray(value)) return value.some((one) => isAmbiguous(one, depth + 1));
  const record = value as JsonRecord;
  if (Object.hasOwn(record, '_') || Object.hasOwn(record, '__proto__')) return true;
  if (Object.hasOwn(record, '@type') && typeof record['@type'] !== 'string') return true;
  return Object.values(record).some((one) => isAmbiguous(one, depth + 1));
}

/** Whether the request names a path for TDLib's language database. */
function setsLanguageDatabase(request: JsonRecord): boolean {
  const { '@type': type, name } = request;
  if (type === 'getLanguagePackString') return Object.hasOwn(request, LANGUAGES_PATH);
  // TDLib drops control characters from an option's name.
  return type === 'setOption' && typeof name === 'string' && name.replaceAll(/[^a-z_]/g, '') === LANGUAGES_PATH;
}

export const verbosityTooHigh = (request: JsonRecord, packaged: boolean): boolean =>
  packaged && !(typeof request['new_verbosity_level'] === 'number' && request['new_verbosity_level'] <= MAX_PACKAGED_VERBOSITY);

/** Whether the value names a file that TDLib may not read, at any depth. True also for a value that is nested too deeply to check. */
export function badFile(value: unknown, guard: Pick<PathGuard, 'readable'>, depth: number): boolean {
  if (depth > MAX_DEPTH) return true;
  if (Array.isArray(value)) return value.some((one) => badFile(one, guard, depth + 1));
  if (!isJsonRecord(value)) return false;
  const type = value['@type'];
  const file = FILES.get(type);
  // A file that is generated from nothing has an empty path.
  const fromNothing = type === 'inputFileGenerated' && value['original_path'] === '';
  if (file && !fromNothing && !guard.readable(value[file])) return true;
  return Object.values(value).some((one) => badFile(one, guard, depth + 1));
}

/** Whether the value is nested too deeply to check. */
export const tooDeep = (value: unknown): boolean => badFile(value, { readable: () => true }, 0);

/** The reason why a request is refused, or null if it may go to TDLib. */
export function refusal(request: JsonRecord, guard: PathGuard, packaged: boolean): string | null {
  const type = request['@type'];
  if (isAmbiguous(request) || type === 'setLogStream') return 'Not allowed';
  if (type === 'setLogVerbosityLevel' && verbosityTooHigh(request, packaged)) return 'Not allowed';
  if (type === 'setTdlibParameters' && !(guard.inData(request['database_directory']) && guard.inData(request['files_directory'])))
    return 'Directory not allowed';
  if (setsLanguageDatabase(request)) return 'Directory not allowed';
  return badFile(request, guard, 0) ? 'File not allowed' : null;
}

/** Whether a request may run synchronously, without a client. */
export function isAllowedExecute(request: unknown, packaged: boolean): boolean {
  if (!isJsonRecord(request) || isAmbiguous(request) || tooDeep(request)) return false;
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
