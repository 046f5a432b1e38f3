/** A library that ships with the app. */
export interface Licence {
  name: string;
  version?: string;
  licence: string;
  /** Describes what the library does. */
  note: string;
  /** Ids of the full texts. */
  texts: readonly string[];
}

export interface Licences {
  licences: readonly Licence[];
  texts: Readonly<Record<string, string>>;
}

/** Reads the list that the build has written next to the page. */
export async function readLicences(): Promise<Licences> {
  const answer = await fetch('licences.json');
  if (!answer.ok) throw new Error(`licences.json: ${answer.status}`);
  return (await answer.json()) as Licences;
}
