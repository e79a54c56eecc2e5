import { FRAME_KEYS } from './inner.ts';
import { pageScript } from '../origin/page-script.ts';
import type { Session } from '../browser/pipe.ts';

const FRAME = new URL('../../page/frame.ts', import.meta.url);

interface Attached {
  sessionId: string;
  targetInfo: { targetId: string };
}

/** What the scripts in a frame tell: a key that it has no use for, or where one of its links leads. */
type Told = { leave: string } | { key: string };

/**
 * Prepares all frames below a page before they run anything. Those of other origins run in processes of their own, and
 * each process needs to be told.
 */
export function prepareFrames(
  page: Session,
  options: { onKey(key: unknown): void; onLink(address: string): void; onAttached(frame: Session, id: string): void },
): void {
  const close = `(${pageScript(FRAME, 'closeFrame')})()`;
  const own = ['passKeysOn', 'reportLinks'].map((name) => `(${pageScript(FRAME, name)})();`).join('\n');

  const prepare = (session: Session): void => {
    session.post('Runtime.addBinding', { name: FRAME_KEYS.outlet, executionContextName: FRAME_KEYS.world });
    session.post('Page.addScriptToEvaluateOnNewDocument', { source: own, worldName: FRAME_KEYS.world });
    session.on<{ name: string; payload: string }>('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== FRAME_KEYS.outlet) return;
      const told = JSON.parse(payload) as Told;
      if ('leave' in told) options.onLink(told.leave);
      else options.onKey(told);
    });
    session.on<Attached>('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const frame = session.attached(sessionId);
      frame.post('Page.enable');
      frame.post('Runtime.enable');
      frame.post('Page.addScriptToEvaluateOnNewDocument', { source: close });
      options.onAttached(frame, targetInfo.targetId);
      prepare(frame);
      frame.post('Runtime.runIfWaitingForDebugger');
    });
    session.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    });
  };
  prepare(page);
}
