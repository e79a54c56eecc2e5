import type { CanvasCollabMessage } from '@corvelane/protocol/model/canvas/canvas-collab';

export type UserState = Extract<CanvasCollabMessage, { subtype: 'IDLE_STATUS' }>['payload']['userState'];

/** Without a move of the pointer for so long, a person counts as idle. */
const IDLE_AFTER_MS = 60_000;
const STILL_ACTIVE_EVERY_MS = 3000;

/** Tells whether the person is at work in this window, again and again while they are. Answers how to stop. */
export function followPresence(document: Document, tell: (state: UserState) => void): () => void {
  let idle: ReturnType<typeof setTimeout> | undefined;
  let heartbeat: ReturnType<typeof setInterval> | undefined;
  const rest = (): void => {
    clearTimeout(idle);
    clearInterval(heartbeat);
    heartbeat = undefined;
  };
  const moved = (): void => {
    clearTimeout(idle);
    idle = setTimeout(() => {
      rest();
      tell('idle');
    }, IDLE_AFTER_MS);
    heartbeat ??= setInterval(() => tell('active'), STILL_ACTIVE_EVERY_MS);
  };
  const shown = (): void => {
    rest();
    if (!document.hidden) moved();
    tell(document.hidden ? 'away' : 'active');
  };
  document.addEventListener('pointermove', moved);
  document.addEventListener('visibilitychange', shown);
  return () => {
    rest();
    document.removeEventListener('pointermove', moved);
    document.removeEventListener('visibilitychange', shown);
  };
}
