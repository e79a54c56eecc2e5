// Whether an agent's change applies at once or waits for the person, and how the model is told.
import { isUnderFolder } from '@corvelane/protocol';
import { AWAITS_REVIEW, TOOK_EFFECT } from '@corvelane/protocol/model/threads/tool-answers';
import type { ToolContext } from '../context.ts';
import { hasUnsafeSegment, inProjectFolder, normalizedWorkspacePath } from './access.ts';

/** Whether a change must wait for the person's review. */
export function proposes(context: ToolContext, path: string, hasText = true): boolean {
  return !context.persona.trusted && !inProjectFolder(context, path) && !installMayChange(context, path, hasText);
}

function installMayChange({ install }: ToolContext, path: string, hasText: boolean): boolean {
  if (!install || hasUnsafeSegment(path)) return false;
  const inside = install.folder === '' || isUnderFolder(install.folder, path);
  return inside && (!hasText || install.wrote.has(normalizedWorkspacePath(path)));
}

export const applied = (sentence: string): string => `${sentence} ${TOOK_EFFECT}`;
export const awaitingReview = (sentence: string): string => `${sentence} ${AWAITS_REVIEW}`;
