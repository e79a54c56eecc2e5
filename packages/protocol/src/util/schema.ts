import en from 'zod/v4/locales/en.js';
import * as z from './zod.ts';

// The window's security policy forbids eval, which zod otherwise probes for at the first parse.
z.config({ ...en(), jitless: true });

/** A record that drops keys it does not declare. The usual kind. */
export const record = z.object;

/** A record that refuses keys it does not declare: request bodies, manifests, state files of one version. */
export const strictRecord = z.strictObject;

/** A record that keeps keys it does not declare, so that what a newer version wrote survives a rewrite. */
export const openRecord = z.looseObject;

/** An ISO-8601 instant in UTC, written with "Z". */
export const Instant = z.iso.datetime();

/** A UUID of any version in its canonical 8-4-4-4-12 form. */
export const Uuid = z.guid();

/** A version-7 UUID, whose order is the order of creation. */
export const TimeOrderedUuid = z.uuidv7();

/** Reads a map's own entry only, so that a key such as "constructor" finds nothing it should not. */
export function ownEntry<T>(map: Readonly<Record<string, T>>, key: string): T | undefined {
  return Object.hasOwn(map, key) ? map[key] : undefined;
}

export { z };
