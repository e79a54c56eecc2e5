/*
 * Offers ready-made agents and writes a chosen one into the workspace as a page. The library
 * module is loaded when a request first needs it. Adding checks the slug and schedule before
 * anything is written, then writes the page, then what the agent needs beside it, and turns its
 * routine on last.
 */
import type { SeedToCreate } from '@corvelane/agents/personas/library';
import { parsePersona } from '@corvelane/agents/personas/pages';
import {
  AGENTS_DIR,
  documentBasename,
  MD_EXTENSION,
  RpcError,
  safeFileName,
  SCHEDULE_INVALID,
  uniqueFileName,
  type EngineHandlers,
} from '@corvelane/protocol';
import { isValidCron } from '@corvelane/protocol/util/cron';
import type { Workspace } from '../../workspace/workspace.ts';

// Twenty-nine files, which the start does not wait for.
const library = () => import('@corvelane/agents/personas/library');

/** The ready-made agents, and how one joins the team. */
export const libraryHandlers = (workspace: Workspace) =>
  ({
    'agent.library': async () => {
      const { files } = workspace.engine;
      const { AGENT_LIBRARY } = await library();
      const agents = AGENT_LIBRARY.map(async ({ listing, creates }) => {
        // Tells the person beforehand which of these would be made, since create skips a path that
        // exists.
        const seeds = creates.map(async ({ kind, path }) => ({ kind, path, exists: await files.exists(path) }));
        return { ...listing, creates: await Promise.all(seeds) };
      });
      return { agents: await Promise.all(agents) };
    },
    'agent.library.add': async ({ slug, schedule: chosen, routineOn }) => {
      const { engine, person } = workspace;
      const { AGENT_LIBRARY, renderLibraryAgentPage } = await library();
      const entry = AGENT_LIBRARY.find(({ listing }) => listing.slug === slug);
      if (!entry) throw new Error(`unknown library agent: ${slug}`);
      // A chosen schedule replaces the entry's own, but an entry without one stays without,
      // whatever was chosen.
      const schedule = entry.listing.schedule && (chosen ?? entry.listing.schedule);
      if (schedule && !isValidCron(schedule)) throw new RpcError(`not a schedule: ${schedule}`, SCHEDULE_INVALID);
      const path = `${AGENTS_DIR}/${await freeName(workspace, safeFileName(entry.listing.name))}${MD_EXTENSION}`;
      const page = renderLibraryAgentPage(entry, schedule);
      // Refused, should somebody have written a page there meanwhile.
      await engine.fileWrite(path, page, person, { basedOn: '' });
      // One after another in the order listed, so that a folder can be made before a page inside
      // it.
      for (const seed of entry.creates) await create(workspace, seed);
      // Parsed from the text just written, which gives the id that the switch needs without
      // waiting for the personas to be read again.
      const agent = parsePersona(path, page);
      if (routineOn && agent?.routine) await workspace.tasks.switches.setRoutine(agent.id, true);
      return { path };
    },
  }) satisfies Partial<EngineHandlers>;

/** Pages that are no agents, because of a mistake in them, hold their names as well. */
async function freeName({ engine, orchestrator }: Workspace, name: string): Promise<string> {
  // The folder may not exist before the first agent is added, and is then taken as empty.
  const entries = (await engine.files.exists(AGENTS_DIR)) ? await engine.files.readDir(AGENTS_DIR) : [];
  const agents = (await orchestrator.personas()).map((persona) => persona.name);
  return uniqueFileName(name, [...agents, ...entries.map(({ path }) => documentBasename(path))]);
}

async function create({ engine, person }: Workspace, seed: SeedToCreate): Promise<void> {
  // What is there stays as it is, so adding an agent again does not overwrite pages the person has
  // changed.
  if (await engine.files.exists(seed.path)) return;
  if (seed.kind === 'folder') await engine.folderCreate(seed.path, person);
  else await engine.fileWrite(seed.path, seed.markdown, person, { basedOn: '' });
}
