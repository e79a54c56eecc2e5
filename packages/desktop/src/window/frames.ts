import { FRAME_KEYS } from './inner.ts';
import { pageScript } from '../origin/page-script.ts';
import type { Session } from '../browser/pipe.ts';
import type { Colours } from './window.ts';

const FRAME = new URL('../../page/frame.ts', import.meta.url);

interface Attached {
  sessionId: string;
  targetInfo: { targetId: string };
}

/** What the scripts in a frame tell: a key that it has no use for, or where one of its links leads. */
type Told = { leave: string } | { key: string };

interface PreparedFrames {
  /** The documents in them see this as the system's colours, whatever those are. */
  readonly setColours: (colours: Colours) => void;
}

/**
 * Prepares all frames below a page before they run anything. Those of other origins run in processes of their own, and
 * each process needs to be told.
 */
export function prepareFrames(
  page: Session,
  options: { onKey(key: unknown): void; onLink(address: string): void; onAttached(frame: Session, id: string): void },
): PreparedFrames {
  const close = `(${pageScript(FRAME, 'closeFrame')})()`;
  const own = ['passKeysOn', 'reportLinks'].map((name) => `(${pageScript(FRAME, name)})();`).join('\n');

  const frames = new Map<string, Session>();
  let colours: Colours | undefined;
  const colour = (frame: Session): void => {
    if (!colours) return;
    frame.post('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: colours }] });
  };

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
      frames.set(sessionId, frame);
      colour(frame);
      options.onAttached(frame, targetInfo.targetId);
      prepare(frame);
      frame.post('Runtime.runIfWaitingForDebugger');
    });
    session.on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) => frames.delete(sessionId));
    session.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    });
  };
  prepare(page);
  return {
    setColours(wanted) {
      colours = wanted;
      frames.forEach(colour);
    },
  };
}
