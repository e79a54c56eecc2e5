import { childPathOf, schemeOf, schemeRelative, type ConnectorListRow } from '@corvelane/protocol';
import { collisionKey } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { FileStore } from '@corvelane/storage';

/** Where a path leads, spelled as the workspace spells what is there of it. */
export interface Place {
  readonly path: string;
  readonly exists: boolean;
}

/** What an install must know of the workspace that it goes into. */
export interface WorkspaceView {
  locate(path: string): Promise<Place>;
  /** Of every agent, the person's own and the assistant included. */
  personaNames(): Promise<readonly string[]>;
  /** Without the templates of tasks. */
  tasks(): Promise<readonly { name: string; enabled: boolean }[]>;
  skillKeys(): Promise<readonly string[]>;
  connectors(): Promise<readonly ConnectorListRow[]>;
}

/** Names that differ only in letter case are one: others who open the workspace may have a disk that knows no case. */
export async function locateIn(files: Pick<FileStore, 'readDir'>, path: string): Promise<Place> {
  let place: Place = { path: schemeOf(path), exists: true };
  for (const name of schemeRelative(path).split('/').filter(Boolean)) {
    const { path: folder, exists } = place;
    // oxlint-disable-next-line no-await-in-loop -- each folder is looked for in the one before
    const entries = exists ? await files.readDir(folder).catch(() => []) : [];
    const names = entries.map((entry) => schemeRelative(entry.path).split('/').at(-1)!);
    const found = names.includes(name) ? name : names.find((other) => sameName(other, name));
    place = { path: childPathOf(folder, found ?? name), exists: found !== undefined };
  }
  return place;
}

export const sameName = (one: string, other: string): boolean => collisionKey(one) === collisionKey(other);
export const isAmong = (name: string, names: Iterable<string>): boolean =>
  Array.from(names).some((other) => sameName(name, other));
