/*
 * Lists the ready-made agents and turns a chosen one into a page in the agents folder, together
 * with the folders and pages it needs. The catalogue is loaded on the first request for it. Adding
 * checks the slug and the schedule before it writes anything, then writes the agent's page, then
 * whatever is still absent of the rest.
 */
import type { SeedToCreate } from '@corvelane/agents/personas/library';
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
import type { AgentServices } from './agent-services.ts';

// Twenty-nine files, which the start does not wait for.
const library = () => import('@corvelane/agents/personas/library');

/** The ready-made agents, and how one joins the team. */
export const libraryHandlers = (services: AgentServices) =>
  ({
    'agent.library': async () => {
      const { files } = services.engine;
      const { AGENT_LIBRARY } = await library();
      const agents = AGENT_LIBRARY.map(async ({ listing, creates }) => {
        // Tells for each path whether it is there already, since adding the agent would leave that
        // one alone.
        const seeds = creates.map(async ({ kind, path }) => ({ kind, path, exists: await files.exists(path) }));
        return { ...listing, creates: await Promise.all(seeds) };
      });
      return { agents: await Promise.all(agents) };
    },
    'agent.library.add': async ({ slug, schedule: chosen }) => {
      const { engine, actor } = services;
      const { AGENT_LIBRARY, renderLibraryAgentPage } = await library();
      const entry = AGENT_LIBRARY.find(({ listing }) => listing.slug === slug);
      if (!entry) throw new Error(`unknown library agent: ${slug}`);
      // The choice replaces the listed schedule but cannot give one to an agent that is listed
      // without. With no choice, the listed one holds.
      const schedule = entry.listing.schedule && (chosen ?? entry.listing.schedule);
      if (schedule && !isValidCron(schedule)) throw new RpcError(`not a schedule: ${schedule}`, SCHEDULE_INVALID);
      const path = `${AGENTS_DIR}/${await freeName(services, safeFileName(entry.listing.name))}${MD_EXTENSION}`;
      // Refused, should somebody have written a page there meanwhile.
      await engine.fileWrite(path, renderLibraryAgentPage(entry, schedule), actor, { basedOn: '' });
      // Only after the agent's page is written, so a refused page leaves no stray folders behind.
      // One at a time, in the order of the entry.
      for (const seed of entry.creates) await create(services, seed);
      return { path };
    },
  }) satisfies Partial<EngineHandlers>;

/** Pages that are no agents, because of a mistake in them, hold their names as well. */
async function freeName({ engine, orchestrator }: AgentServices, name: string): Promise<string> {
  // Before the first agent there may be no such folder, and then there are no file names to avoid.
  const entries = (await engine.files.exists(AGENTS_DIR)) ? await engine.files.readDir(AGENTS_DIR) : [];
  const agents = (await orchestrator.personas()).map((persona) => persona.name);
  return uniqueFileName(name, [...agents, ...entries.map(({ path }) => documentBasename(path))]);
}

async function create({ engine, actor }: AgentServices, seed: SeedToCreate): Promise<void> {
  // What exists stays as the person left it, so adding a second agent that needs the same page
  // does not reset it.
  if (await engine.files.exists(seed.path)) return;
  if (seed.kind === 'folder') await engine.folderCreate(seed.path, actor);
  else await engine.fileWrite(seed.path, seed.markdown, actor, { basedOn: '' });
}
