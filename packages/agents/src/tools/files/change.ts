// What all changes of files have in common: how they reach the engine, and how the model is told.
import { actorFor, draftRunsOf, stamp, type ToolContext } from '../context.ts';
import { applied, awaitingReview } from '../reach/review.ts';
import { unseenFolderNotes, withNotes } from '../texts/folder-notes.ts';

interface TextWrite {
  readonly path: string;
  readonly content: string;
  readonly propose: boolean;
  readonly append?: boolean | undefined;
  /** The text that the write replaces. */
  readonly basedOn?: string | undefined;
  /** What the agent knows of a page that others have changed since. */
  readonly knownText?: string | undefined;
  readonly toolCallId: string;
}

export async function writeText(
  context: ToolContext,
  { toolCallId, ...write }: TextWrite,
): Promise<{ checkpointId: string; bytes: number }> {
  const draftRuns = [...draftRunsOf(context)];
  const written = await context.engine['file.write']({ ...write, ...byAgent(context, toolCallId), draftRuns });
  context.touchedPages.add(write.path);
  return written;
}

/** Who makes a change, and in which call. */
export const byAgent = (context: ToolContext, toolCallId: string) => ({
  actor: actorFor(context.persona),
  ...stamp(context, toolCallId),
});

/** A change that left everything as it was has no checkpoint. */
export const checkpointNote = (id: string): string => (id ? ` (checkpoint ${id})` : '');

interface ToldChange {
  readonly propose: boolean;
  /** The first sentence for each case. */
  readonly done: string;
  readonly proposed: string;
  readonly more?: string | undefined;
}

/** Says what became of a change, and what the folder wants agents to know. */
export async function tellChange(
  context: ToolContext,
  path: string,
  { propose, done, proposed, more = '' }: ToldChange,
): Promise<string> {
  const answer = propose ? awaitingReview(proposed) : applied(done);
  return withNotes(answer + more, await unseenFolderNotes(context, path));
}
