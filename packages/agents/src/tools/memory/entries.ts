// What an agent keeps between its runs: one page for each thing.
import {
  errorCode,
  NAME_TAKEN,
  safeFileName,
  uniqueFileName,
  withoutPageExtension,
  type EngineClient,
  type MemoryEntry,
  type MemoryList,
  type Persona,
} from '@corvelane/protocol';
import { writePage } from '@corvelane/storage';
import { actorFor, type ToolContext } from '../context.ts';
import { memoryReadable, type Reader } from '../reach/access.ts';

/** An agent in a turn that may read certain places. */
export type Rememberer = Reader & { readonly persona: Pick<Persona, 'id'> };

/** Those that the turn may see. */
export async function readMemories(engine: EngineClient, reader: Rememberer): Promise<MemoryEntry[]> {
  return (await memoryPlace(engine, reader)).visible;
}

/** Where an agent's memories lie, with those that this turn may see. */
export async function memoryPlace(
  engine: EngineClient,
  reader: Rememberer,
): Promise<MemoryList & { visible: MemoryEntry[] }> {
  const list = await engine['memory.list']({ agentId: reader.persona.id });
  return { ...list, visible: list.memories.filter((entry) => memoryReadable(reader, entry)) };
}

export const memoryNamed = (entries: readonly MemoryEntry[], name: string): MemoryEntry | undefined =>
  entries.find((entry) => comparable(entry.name) === comparable(name));

const comparable = (name: string): string => name.trim().toLowerCase();

/** The name under which a memory can be kept; nothing when there is none. */
export function memoryName(name: string): string | undefined {
  try {
    return withoutPageExtension(safeFileName(`${safeFileName(name)}.md`));
  } catch {
    return undefined;
  }
}

/** Takes a name for a new memory. One that this turn may not see keeps its page. */
export async function newMemoryPage(
  { engine, persona }: ToolContext,
  { folder, memories }: MemoryList,
  wanted: string,
): Promise<{ name: string; path: string }> {
  const taken = memories.map(({ name }) => name);
  for (;;) {
    const name = uniqueFileName(wanted, taken);
    const path = `${folder}/${name}.md`;
    try {
      await engine['page.create']({ path, actor: actorFor(persona) });
      return { name, path };
    } catch (error) {
      if (errorCode(error) !== NAME_TAKEN) throw error;
      taken.push(name);
    }
  }
}

export type MemoryContent = Pick<MemoryEntry, 'description' | 'type' | 'body' | 'created' | 'originRunId' | 'sources'>;

export function renderEntry({ description, type, body, created, originRunId, sources }: MemoryContent): string {
  const data = {
    description: description.trim().replace(/\s+/g, ' '),
    type,
    created: created ? dayOf(created) : today(),
    updated: today(),
    ...(originRunId && { originRunId }),
    ...(sources?.length && { sources }),
  };
  return writePage(data, `${body.trim()}\n`);
}

/** A date without a time, which the page then shows as one. */
const dayOf = (moment: string): Date => new Date(moment.slice(0, 10));

export const today = (): Date => dayOf(new Date().toISOString());
