/*
 * Works out what an install would write for skills, connectors, folders and contents, without
 * writing it. Each planner asks the view what is there already and pairs a line for the preview
 * with the action that carries it out. Connectors and artifacts also push onto the shared
 * `allows`, so the order of calls is the order of that list. The ids from planConnectors are
 * needed later by the agents, and planContents needs the folders that the install counts as its
 * own.
 */
import { INTEGRATIONS_DIR, toPublicPath } from '@corvelane/protocol';
import { ConnectorDefinition, newConnectorId } from '@corvelane/protocol/model/connectors/connectors';
import { writePage } from '@corvelane/storage';
import { artifactAllows, connectorAllows } from './allows.ts';
import { bytesOf, filledBytes, filledPage } from './filled-pages.ts';
import { outcomeOf, type PlannedWrite, type Planning } from './install-plan.ts';
import { type BundleFile, textOf } from './read-bundle.ts';
import { isAmong, sameName } from './workspace-view.ts';

/**
 * A skill is kept or new as a whole, by its key. The slash after `dir` matters: for
 * "Team/Skills/notes" it keeps the files of "Team/Skills/notes-old" out.
 */
export async function planSkills({ bundle, view, values }: Planning): Promise<PlannedWrite[]> {
  const known = await view.skillKeys();
  return bundle.skills.map(({ key, dir }) => ({
    shown: { kind: 'skill', target: key, outcome: outcomeOf(isAmong(key, known)) },
    action: {
      kind: 'skill',
      page: toPublicPath(`${dir}/SKILL.md`)!,
      files: bundle.files
        .filter(({ path }) => path.startsWith(`${dir}/`))
        .map((file) => ({ path: toPublicPath(file.path)!, bytes: filledBytes(file, values) })),
    },
  }));
}

/** The connectors by what agents call them: an entry of the catalog, or a name. */
export async function planConnectors({ bundle, view, values, allows }: Planning) {
  const rows = await view.connectors();
  // Starts with the connectors that are there, by catalog entry; the loop then adds names.
  const ids = new Map(rows.flatMap(({ connector }) => (connector?.catalog ? [[connector.catalog, connector.id]] : [])));
  const writes: PlannedWrite[] = [];
  for (const defined of bundle.connectors) {
    const { name } = defined;
    const { definition, body } = filledPage(defined, ConnectorDefinition, values);
    const row = rows.find((one) => sameName(one.name, name));
    // A fresh id is settled here, before any page exists, so that planAgents can already point to
    // it.
    const id = row?.connector?.id ?? newConnectorId();
    // A row without a connector adds no id, so an agent that asks for it by that name alone is
    // shown as not connected.
    if (!row || row.connector) ids.set(name, id);
    // oxlint-disable-next-line no-await-in-loop -- a handful
    const { path, exists } = await view.locate(`${INTEGRATIONS_DIR}/${name}.md`);
    const isThere = row !== undefined || exists;
    if (!isThere) allows.push(connectorAllows(name, definition));
    writes.push({
      shown: { kind: 'connector', target: path, outcome: outcomeOf(isThere) },
      action: { kind: 'file', path, bytes: bytesOf(writePage({ id, ...definition }, body)) },
    });
  }
  return { writes, ids };
}

export function planFolders({ bundle, view, prefix }: Planning, destination: string): Promise<PlannedWrite[]> {
  // The destination comes first, before what lies in it: "Sales" with the folder "Notes" gives
  // "Sales", then "Sales/Notes".
  const folders = [...(destination ? [destination] : []), ...bundle.folders.map((folder) => prefix + folder)];
  return Promise.all(
    folders.map(async (folder) => {
      const { path, exists } = await view.locate(folder);
      return { shown: { kind: 'folder', target: path, outcome: outcomeOf(exists) }, action: { kind: 'folder', path } };
    }),
  );
}

/** Pages and files in path order, then the artifacts, which may show what is in them. */
export async function planContents(
  { bundle, view, values, prefix, allows }: Planning,
  ownFolders: readonly string[],
): Promise<PlannedWrite[]> {
  const isArtifact = ({ kind }: BundleFile): boolean => kind === 'artifact';
  const contents = bundle.files.filter(({ kind }) => kind === 'page' || kind === 'file');
  const planned = await Promise.all(
    [...contents, ...bundle.files.filter(isArtifact)].map(async (file) => {
      const { path, exists } = await view.locate(prefix + toPublicPath(file.path)!);
      return { kind: file.kind as 'page' | 'file' | 'artifact', path, exists, bytes: filledBytes(file, values) };
    }),
  );
  // Runs after all lookups, so `allows` follows the planned order and not the order in which
  // lookups finish.
  for (const { kind, path, exists, bytes } of planned) {
    if (kind === 'artifact' && !exists) allows.push(...artifactAllows(path, textOf({ bytes }), ownFolders));
  }
  return planned.map(({ kind, path, exists, bytes }) => ({
    shown: { kind, target: path, outcome: outcomeOf(exists) },
    action: { kind: 'file', path, bytes },
  }));
}
