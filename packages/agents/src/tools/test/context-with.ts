/*
 * Builds a complete tool context for tests, so that a test names only the facts it cares about.
 */
import type { EngineClient } from '@corvelane/protocol';
import { Persona } from '@corvelane/protocol/model/agents/personas';
import type { ToolContext } from '../context.ts';
import { KnownTexts } from '../reach/known-texts.ts';

export type Facts = Partial<Omit<ToolContext, 'persona'>> & { persona?: Partial<Persona> };

/** The context of an ordinary turn, changed where a test says so. */
export function contextWith({ persona, ...facts }: Facts = {}): ToolContext {
  // The facts are spread last and win over the defaults, while a partial persona is merged before
  // it is parsed. The empty engine has no methods: a test whose tool calls one must pass its own.
  return {
    engine: {} as EngineClient,
    persona: Persona.parse({
      id: 'agt_a',
      name: 'Writer',
      instructions: '',
      path: 'team:Agents/Writer.md',
      ...persona,
    }),
    runId: 'run',
    threadId: 'thread',
    touchedPages: new Set(),
    sources: new Set(),
    partialReads: new Set(),
    knownTexts: new KnownTexts(),
    seenFolderNotes: new Set(),
    answers: new Map(),
    readScope: [''],
    readResult: async () => null,
    readAttachmentText: async () => ({ failure: 'not found' }),
    ...facts,
  };
}
