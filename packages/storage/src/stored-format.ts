import { WRITTEN_BY_NEWER_APP, type z } from '@corvelane/protocol';
import { parseJson, type Parsed } from './json-file.ts';

/** A file that a newer version of the application wrote. It is left as it is. */
export class NewerStoreFileError extends Error {
  override readonly name = 'NewerStoreFileError';
  readonly code = WRITTEN_BY_NEWER_APP;
  readonly filePath: string;
  readonly found: number;
  readonly known: number;
  constructor(filePath: string, found: number, known: number) {
    super(`${filePath} is at version ${found}; this build reads up to version ${known}`);
    this.filePath = filePath;
    this.found = found;
    this.known = known;
  }
}

type Document = Record<string, unknown>;

export interface StoredFormat {
  /** The member that holds the version. */
  key: string;
  /** The version that this build writes. */
  version: number;
  /** From a version to the step that brings a document to the next one. */
  upgrades?: Readonly<Record<number, (document: Document) => Document>>;
}

/** The version a document carries: 0 for an object without one, null for anything that has none to carry. */
export function storedVersionOf(document: unknown, key: string): number | null {
  if (!isDocument(document)) return null;
  if (!Object.hasOwn(document, key)) return 0;
  const version = document[key];
  return Number.isInteger(version) ? (version as number) : null;
}

/** Reads a stored document, brought to the current version step by step. */
export function parseStoredJson<T>(
  filePath: string,
  text: string,
  schema: z.ZodType<T>,
  format: StoredFormat,
): Parsed<T> {
  const json = parseJson(text);
  if (!json.ok) return json;
  const upgraded = upgrade(filePath, json.value, format);
  if (!upgraded.ok) return upgraded;
  const checked = schema.safeParse(upgraded.value);
  return checked.success ? { ok: true, value: checked.data } : { ok: false };
}

function upgrade(filePath: string, stored: unknown, format: StoredFormat): Parsed<unknown> {
  let document = stored;
  const found = storedVersionOf(stored, format.key);
  if (found === null) return { ok: true, value: document };
  if (found > format.version) throw new NewerStoreFileError(filePath, found, format.version);
  for (let version = found; version < format.version; version += 1) {
    const step = format.upgrades?.[version];
    if (!step) break;
    try {
      const next: unknown = step(document as Document);
      if (!isDocument(next)) return { ok: false };
      document = { ...next, [format.key]: version + 1 };
    } catch {
      return { ok: false };
    }
  }
  return { ok: true, value: document };
}

function isDocument(value: unknown): value is Document {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
