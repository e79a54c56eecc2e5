import type { Actor, Checkpoint } from '@corvelane/protocol';
import { mergedChange } from '../../documents/merged-change.ts';
import { ORIGIN_AGENT, YjsShadowDoc } from '../../documents/shadow-doc.ts';
import { stamp, type EngineState } from '../state.ts';

/** The text that somebody's change was written on, and their new text. */
export interface Change {
  on: string;
  text: string;
}

export interface PreparedEdit {
  before: string;
  after: string;
  /** What brings the page's document from the one to the other, in Base64. */
  edit: string;
}

/**
 * Makes a change an edit of the page's document, which lands on whatever the page has become by then. The document
 * itself is left as it is. With a current edit the new one covers both.
 */
export function prepareOn(
  engine: EngineState,
  document: YjsShadowDoc,
  change: Change,
  actor: Actor,
  at: string,
  currentEdit?: string,
): PreparedEdit {
  const scratch = YjsShadowDoc.fromState(document.encode());
  try {
    const known = scratch.stateVector();
    if (currentEdit) scratch.applyUpdate(Buffer.from(currentEdit, 'base64'), ORIGIN_AGENT);
    const writer = stamp(engine, actor, at);
    const standing = scratch.text();
    if (standing === change.on) scratch.setText(change.text, ORIGIN_AGENT, writer);
    else if (standing !== change.text) {
      scratch.applyDelta(mergedChange(change.on, standing, change.text), ORIGIN_AGENT, writer);
    }
    const edit = Buffer.from(scratch.diffFrom(known)).toString('base64');
    return { before: document.text(), after: scratch.text(), edit };
  } finally {
    scratch.destroy();
  }
}

/** A proposal's next instant: one writer's two versions of a page never share one. */
export function instantAfter(instant: string): string {
  return new Date(Math.max(Date.parse(instant) + 1, Date.now())).toISOString();
}

/**
 * Prepares the page's waiting proposals again on a document that has replaced the one they were made on; no other copy
 * holds the old one, so their edits would land nowhere.
 */
export function prepareAgain(engine: EngineState, path: string, document: YjsShadowDoc, following?: string): void {
  for (const proposal of engine.checkpoints.pendingMadeHere(path)) {
    const last = following && following > proposal.endedAt ? following : proposal.endedAt;
    const endedAt = instantAfter(last);
    const prepared = prepareOn(engine, document, changeOf(proposal), proposal.actor, endedAt);
    const { runId, toolCallId } = proposal;
    engine.checkpoints.updatePending(proposal.id, { ...prepared, endedAt, runId, toolCallId });
  }
}

export const changeOf = ({ before, after }: Checkpoint): Change => ({ on: before, text: after });
