import { FRAME_KEYS } from './inner.ts';
import { pageScript } from '../origin/page-script.ts';
import type { Session } from '../browser/pipe.ts';

const FRAME = new URL('../../page/frame.ts', import.meta.url);

interface Attached {
  sessionId: string;
}

/**
 * Prepares all frames below a page before they run anything. Those of other origins run in processes of their own, and
 * each process needs to be told.
 */
export function prepareFrames(
  page: Session,
  options: { onKey(key: unknown): void; onAttached(frame: Session): void },
): void {
  const close = `(${pageScript(FRAME, 'closeFrame')})()`;
  const keys = `(${pageScript(FRAME, 'passKeysOn')})()`;

  const prepare = (session: Session): void => {
    session.post('Runtime.addBinding', { name: FRAME_KEYS.outlet, executionContextName: FRAME_KEYS.world });
    session.post('Page.addScriptToEvaluateOnNewDocument', { source: keys, worldName: FRAME_KEYS.world });
    session.on<{ name: string; payload: string }>('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === FRAME_KEYS.outlet) options.onKey(JSON.parse(payload));
    });
    session.on<Attached>('Target.attachedToTarget', ({ sessionId }) => {
      const frame = session.attached(sessionId);
      frame.post('Page.enable');
      frame.post('Runtime.enable');
      frame.post('Page.addScriptToEvaluateOnNewDocument', { source: close });
      options.onAttached(frame);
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
