import type { z } from '@corvelane/protocol';
import { quarantineFileSync, readFileIfPresentSync } from './guarded-read.ts';

export type Parsed<T> = { ok: true; value: T } | { ok: false };

export function parseJson(text: string): Parsed<unknown> {
  try {
    return { ok: true, value: JSON.parse(text) };
  } catch {
    return { ok: false };
  }
}

/** JSON text checked by a schema, with no version to mind. */
export function parseJsonAs<T>(text: string, schema: z.ZodType<T>): Parsed<T> {
  const json = parseJson(text);
  if (!json.ok) return json;
  const checked = schema.safeParse(json.value);
  return checked.success ? { ok: true, value: checked.data } : { ok: false };
}

/** Reads a small file of the shell process; an unusable one is set aside and answered by a fresh value. */
export function readJsonFileSync<T>(path: string, schema: z.ZodType<T>, fresh: () => T): T {
  const bytes = readFileIfPresentSync(path);
  if (!bytes) return fresh();
  const parsed = parseJsonAs(bytes.toString('utf8'), schema);
  if (parsed.ok) return parsed.value;
  quarantineFileSync(path);
  return fresh();
}
