/*
 * Puts together the core and the memory text of a turn's system prompt. Memory kept in the
 * thread's meta wins; without it, entries are read if the persona has memory on, and their source
 * folders join the shared context.
 */
import type { MemoryEntry } from '@corvelane/protocol';
import { systemPromptParts, type SystemPromptParts } from '../../prompt/system-prompt.ts';
import type { ToolContext } from '../../tools/context.ts';
import { memoryEnabled } from '../../tools/reach/access.ts';
import type { TurnIdentity } from '../run/run-record.ts';
import type { AgentTurnParams } from '../turn/turn-params.ts';
import type { TurnParts } from '../turn/turn-parts.ts';

/** The memory of a conversation's first turn stands for all of it, so that the provider's cache stays valid. */
export async function promptOfTurn(
  parts: Pick<TurnParts, 'readMemories'>,
  params: AgentTurnParams,
  { meta }: TurnIdentity,
  context: ToolContext,
): Promise<SystemPromptParts> {
  const { persona, project, subagent, trigger } = params;
  const frozen = meta?.memory;
  // Tests for undefined, so a memory that was stored as empty also counts as settled and is not
  // read again.
  const memories = frozen === undefined && memoryEnabled(persona) ? await memoriesFor(parts, context) : undefined;
  const { core, memory } = systemPromptParts(persona, memories, {
    projectRole: subagent ? undefined : project?.role,
    trigger,
    inProject: project !== undefined,
  });
  // `filter(Boolean)` drops a missing project context, which would otherwise leave blank lines at
  // the end.
  return { core: [core, project?.context].filter(Boolean).join('\n\n'), memory: frozen ?? memory };
}

async function memoriesFor(
  { readMemories }: Pick<TurnParts, 'readMemories'>,
  context: ToolContext,
): Promise<readonly MemoryEntry[]> {
  try {
    const memories = await readMemories(context.engine, context);
    for (const folder of memories.flatMap(({ sources = [] }) => sources)) context.sources.add(folder);
    return memories;
  } catch (error) {
    console.warn('an agent works without its memory', error);
    // A failed read costs the turn its memory, not its life.
    return [];
  }
}
