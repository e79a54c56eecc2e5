import { isAgentPath, type Actor, type AssistantSettings, type EngineClient, type Persona } from '@corvelane/protocol';
import { Mutex } from '@corvelane/storage';
import { machineryTree, nodesIn } from '../workspace-tree.ts';
import { withAssistant, type Roster } from './assistant.ts';
import { parsePersona, withFreshId } from './pages.ts';

const LOADER: Actor = { kind: 'system', id: 'persona-loader', displayName: 'Team' };

// Two loads at once would give one page two ids, and one of them would be remembered by somebody.
const healing = new Mutex();

/** Gives a page the id that it lacks. Null: it needs none. */
function healId(engine: EngineClient, path: string, markdown: string): Promise<string | null> {
  if (withFreshId(markdown) === null) return Promise.resolve(null);
  return healing.run(async () => {
    const { markdown: read } = await engine['page.read']({ path });
    const healed = withFreshId(read);
    if (healed === null) return read;
    await engine['file.write']({ path, content: healed, actor: LOADER, basedOn: read });
    return healed;
  });
}

async function loadPersona(engine: EngineClient, path: string): Promise<Persona | null> {
  try {
    const { markdown } = await engine['page.read']({ path });
    return parsePersona(path, (await healId(engine, path, markdown)) ?? markdown);
  } catch {
    // One page that cannot be read, or not be given its id, must not cost the others.
    return null;
  }
}

interface LoadedRoster extends Roster {
  /** Pages whose id an earlier page has. */
  duplicated: string[];
}

export async function loadPersonasWithReport(
  engine: EngineClient,
  settings: AssistantSettings | null = null,
): Promise<LoadedRoster> {
  // Deeper pages, such as memories, are none.
  const pages = nodesIn(await machineryTree(engine)).filter(({ kind, path }) => kind === 'page' && isAgentPath(path));
  const read = await Promise.all(pages.map(({ path }) => loadPersona(engine, path)));
  const found = read.filter((persona) => persona !== null);
  const firstWith = new Map(found.toReversed().map((persona) => [persona.id, persona]));
  const isFirst = (persona: Persona): boolean => firstWith.get(persona.id) === persona;
  return {
    ...withAssistant(found.filter(isFirst), settings),
    duplicated: found.filter((persona) => !isFirst(persona)).map(({ path }) => path),
  };
}

export const loadPersonas = async (engine: EngineClient, settings: AssistantSettings | null = null) =>
  (await loadPersonasWithReport(engine, settings)).personas;
