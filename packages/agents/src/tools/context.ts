import type { Actor, ConversationStamp, EngineClient, Persona, ProjectRole } from '@corvelane/protocol';
import type { pluginFetch } from '@corvelane/storage';
import type { KnownTexts } from './reach/known-texts.ts';

/** The extracted text of a file attached to the conversation, or why there is none. */
export type AttachmentText = { text: string } | { failure: 'not found' | 'unsupported' };

/** What every tool of one turn knows of it. The tools share the record and fill its sets as they work. */
export interface ToolContext {
  readonly engine: EngineClient;
  readonly persona: Persona;
  readonly runId: string;
  readonly threadId: string;
  /** Runs whose proposals are this conversation's own drafts. Absent: only this run. */
  readonly draftRuns?: readonly string[];

  /** Every path that a changing tool aimed at. */
  readonly touchedPages: Set<string>;
  /** The folders read from. They go with memories and hand-offs, so that nobody learns from these what they may not read. */
  readonly sources: Set<string>;
  /** Normalised paths that the conversation saw only a part of. */
  readonly partialReads: Set<string>;
  /** What the conversation was shown of whole files, or wrote into them. */
  readonly knownTexts: KnownTexts;
  /** Folders whose notes for agents the conversation was shown. */
  readonly seenFolderNotes: Set<string>;

  /** The person's answers by the id of the tool call that asked. */
  readonly answers: ReadonlyMap<string, string>;
  readonly readResult: (toolCallId: string) => Promise<string | null>;
  readonly readAttachmentText: (fileId: string) => Promise<AttachmentText>;

  /** The empty scope covers all content; any other one the paths below that folder. */
  readonly readScope: readonly string[];
  /** The conversation's folder limit. Absent: none. An empty list: no folder at all. */
  readonly scopeFolders?: readonly string[];
  /** The project that the conversation works for. */
  readonly project?: { readonly id: string; readonly folder: string; readonly role: ProjectRole };
  /** The folders of all projects of the workspace. Absent: only that of `project`. */
  readonly projectFolders?: readonly string[];
  /** On the first run after a template was installed: where, and which normalised paths it wrote. */
  readonly install?: { readonly folder: string; readonly wrote: ReadonlySet<string> };

  /** Web hosts that may be read without asking; it grows during the turn. */
  readonly approvedDomains?: readonly string[];
  readonly onApproveDomain?: (domain: string) => Promise<void>;
  readonly readUrlFetch?: typeof pluginFetch;
}

export const actorFor = (persona: Pick<Persona, 'id' | 'name'>): Actor => ({
  kind: 'agent',
  id: persona.id,
  displayName: persona.name,
});

/** Ties an engine write to the run and the tool call that made it. */
export function stamp(context: Pick<ToolContext, 'runId' | 'threadId'>, toolCallId: string): WriteStamp {
  const { runId, threadId } = context;
  return toolCallId ? { runId, threadId, toolCallId } : { runId, threadId };
}

type WriteStamp = ConversationStamp & { runId: string };

export const draftRunsOf = (context: Pick<ToolContext, 'runId' | 'draftRuns'>): readonly string[] =>
  context.draftRuns ?? [context.runId];
