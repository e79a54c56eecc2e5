/*
 * Writes the message for a due follow-up and recognises it later in the transcript.
 */
import type { FollowUp, ThreadMessage } from '@corvelane/protocol';

/** What a follow-up that came due adds to its conversation. */
export const followUpMessage = ({ id, note }: FollowUp, at: Date, inProject: boolean): ThreadMessage => ({
  id,
  role: 'user',
  parts: [{ type: 'text', text: note }],
  metadata: { at: at.toISOString(), followUpOf: id, ...(inProject && { projectNote: 'event' as const }) },
});

/**
 * Goes by the followUpOf mark, not by the message's id.
 */
export const followUpDelivered = (messages: readonly ThreadMessage[], id: string): boolean =>
  messages.some(({ metadata }) => metadata?.followUpOf === id);
