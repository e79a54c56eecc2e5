import { childPathOf, schemeOf, schemeRelative, type ConnectorListRow } from '@corvelane/protocol';
import { collisionKey } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { FileStore } from '@corvelane/storage';

/** Where a path leads, spelled as the workspace spells what is there of it. */
interface Place {
  readonly path: string;
  readonly exists: boolean;
}

/** What an install must know of the workspace that it goes into. */
export interface WorkspaceView {
  /** As the folders were when this view first looked into each. */
  locate(path: string): Promise<Place>;
  /** As it is now, under just this spelling. */
  exists(path: string): Promise<boolean>;
  /** Of every agent, the person's own and the assistant included. */
  personaNames(): Promise<readonly string[]>;
  /** Without the templates of tasks. */
  tasks(): Promise<readonly { name: string; enabled: boolean }[]>;
  skillKeys(): Promise<readonly string[]>;
  connectors(): Promise<readonly ConnectorListRow[]>;
}

/**
 * Finds places by looking once into each folder. Names that differ only in letter case are one: others who open the
 * workspace may have a disk that knows no case.
 */
export function locatorIn(files: Pick<FileStore, 'readDir'>): WorkspaceView['locate'] {
  const known = new Map<string, Promise<ReadonlyMap<string, string>>>();
  const namesIn = async (folder: string): Promise<ReadonlyMap<string, string>> => {
    const entries = await files.readDir(folder).catch(() => []);
    const names = entries.map(({ path }) => schemeRelative(path).split('/').at(-1)!);
    // A name as it stands comes before one that is only alike.
    return new Map([
      ...names.map((name) => [collisionKey(name), name] as const),
      ...names.map((name) => [name, name] as const),
    ]);
  };
  return async (path) => {
    let place: Place = { path: schemeOf(path), exists: true };
    for (const name of schemeRelative(path).split('/').filter(Boolean)) {
      const { path: folder, exists } = place;
      if (exists && !known.has(folder)) known.set(folder, namesIn(folder));
      // oxlint-disable-next-line no-await-in-loop -- each folder is looked for in the one before
      const names = exists ? await known.get(folder) : undefined;
      const found = names?.get(name) ?? names?.get(collisionKey(name));
      place = { path: childPathOf(folder, found ?? name), exists: found !== undefined };
    }
    return place;
  };
}

export const sameName = (one: string, other: string): boolean => collisionKey(one) === collisionKey(other);
export const isAmong = (name: string, names: Iterable<string>): boolean =>
  Array.from(names).some((other) => sameName(name, other));
