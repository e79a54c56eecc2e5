import { createHash } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { appFolder } from '@corvelane/core/workspace/app-folder';
import { record, z } from '@corvelane/protocol/util/schema';
import type { Remembered } from '@corvelane/shared/engine-messages';
import { readFileIfPresentSync } from '@corvelane/storage/guarded-read';
import { parseJsonAs, readJsonFileSync } from '@corvelane/storage/json-file';
import type { AppPointer } from '../files/app-pointer.ts';
import { writeJsonFile } from '../files/write-or-log.ts';

const KnownFile = record({
  formatVersion: z.literal(1),
  /** The names of this device's desks, wherever their folders go. */
  desks: z.array(z.string()).default([]),
  /** As workspaces call themselves in which it has worked, but has no desk yet. */
  ids: z.array(z.string()),
  /** Hashes of ids or paths, by which the application kept something of a workspace before there was this list. */
  older: z.array(z.string()),
});
type KnownFile = z.infer<typeof KnownFile>;

const Identity = record({ workspaceId: z.string() });

const NONE: KnownFile = { formatVersion: 1, desks: [], ids: [], older: [] };

/**
 * The workspaces that this device has worked with. In a folder that comes from elsewhere, what another computer switched
 * on does not run here.
 */
export class KnownWorkspaces {
  readonly #path: string;
  #known: KnownFile;

  /** Open it before another folder joins the recent ones: the first time, they are what the device knows. */
  constructor(userData: string, pointer: AppPointer) {
    this.#path = join(userData, 'known-workspaces.json');
    const isThere = existsSync(this.#path);
    // What was lost rests once: by the recent folders alone, old switches would count again.
    this.#known = isThere ? readJsonFileSync(this.#path, KnownFile, () => NONE) : knownSoFar(userData, pointer);
    if (!isThere) this.#write();
  }

  /** For an engine that is to open the folder. */
  remembered(folder: string): Remembered {
    const { desks, ids, older } = this.#known;
    const id = idOf(folder);
    const isKnown = id !== null && (ids.includes(id) || namesOf(id, folder).some((name) => older.includes(name)));
    return { desks, isKnown };
  }

  /** This device has a desk in the folder. */
  add(desk: string, folder: string | null): void {
    const { desks, ids, older } = this.#known;
    const id = folder && idOf(folder);
    // Another folder may take this one's place some day, or its id.
    const names = folder === null ? [] : namesOf(id, folder);
    this.#known = {
      formatVersion: 1,
      desks: [...desks, desk],
      ids: ids.filter((other) => other !== id),
      older: older.filter((name) => !names.includes(name)),
    };
    this.#write();
  }

  #write = (): void => writeJsonFile(this.#path, this.#known);
}

function knownSoFar(userData: string, { lastWorkspace, recentWorkspaces = [] }: AppPointer): KnownFile {
  const recent = [...new Set([...recentWorkspaces, ...(lastWorkspace === undefined ? [] : [lastWorkspace])])];
  const found = recent.map((folder) => ({ id: idOf(folder), place: hashOf(resolve(folder)) }));
  const places = new Set(found.filter(({ id }) => id !== null).map(({ place }) => place));
  const kept = ['workspace-state', 'kept-texts'].flatMap((name) => namesIn(join(userData, name)));
  const lost = found.filter(({ id }) => id === null).map(({ place }) => place);
  return {
    ...NONE,
    ids: found.flatMap(({ id }) => id ?? []),
    older: [...new Set([...lost, ...kept])].filter((hash) => !places.has(hash)),
  };
}

const hashOf = (name: string): string => createHash('sha256').update(name).digest('hex');

const namesOf = (id: string | null, folder: string): string[] => [id ?? [], resolve(folder)].flat().map(hashOf);

const namesIn = (folder: string): string[] =>
  existsSync(folder) ? readdirSync(folder).map((name) => basename(name, '.json')) : [];

/** Null where no workspace stands, or none that says who it is. */
function idOf(folder: string): string | null {
  try {
    const bytes = readFileIfPresentSync(appFolder(folder, 'workspace.json'));
    const read = parseJsonAs(bytes?.toString('utf8') ?? '', Identity);
    return read.ok ? read.value.workspaceId : null;
  } catch (error) {
    console.warn(`${folder} does not say which workspace it is`, error);
    return null;
  }
}
