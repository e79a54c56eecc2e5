/*
 * Gives a page the disk paths of its files by way of the debugger. The page announces files, the
 * debugger goes on, and a pause inside `readPaths` lets the shell read that function's `files` and
 * push the results into its `paths` before the page resumes.
 */
import { INNER } from './inner.ts';
import type { Session } from '../browser/pipe.ts';
import type { Wire } from './wire.ts';

interface Paused {
  callFrames: readonly { callFrameId: string; functionName: string }[];
}

/**
 * Fills in the disk paths of files while the page pauses for them. The debugger makes a page's scripts slower, so it
 * runs only while somebody drags or picks files.
 */
export function answerDiskPaths(session: Session, wire: Wire): void {
  wire.answer(INNER.files, async (_, [coming]) => {
    await session.send(coming ? 'Debugger.enable' : 'Debugger.disable');
  });
  session.on<Paused>('Debugger.paused', ({ callFrames: [frame] }) => {
    // A pause in any other function is resumed without touching its variables.
    const filled = frame?.functionName === 'readPaths' ? fillIn(session, frame.callFrameId) : Promise.resolve();
    // The catch stands before the resume, so that a failed lookup still lets the page run on.
    void filled.catch(console.warn).then(() => session.post('Debugger.resume'));
  });
}

async function fillIn(session: Session, callFrameId: string): Promise<void> {
  const evaluate = (expression: string): Promise<{ result: { objectId: string } }> =>
    session.send('Debugger.evaluateOnCallFrame', { callFrameId, expression });
  const { objectId } = (await evaluate('files')).result;
  const { result: fields } = await session.send<{ result: { name: string; value?: { objectId?: string } }[] }>(
    'Runtime.getProperties',
    { objectId, ownProperties: true },
  );
  // Of the properties 0, 1 and length, only 0 and 1 are files.
  const files = fields.filter(({ name }) => /^\d+$/.test(name)).map(({ value }) => value?.objectId);
  // Paths keep the order of the files, whichever answer comes first.
  const paths = await Promise.all(files.map((file) => pathOf(session, file)));
  // JSON escapes quotes and backslashes, so a path stays one string within the evaluated code.
  await evaluate(`paths.push(...${JSON.stringify(paths)})`);
}

async function pathOf(session: Session, objectId: string | undefined): Promise<string> {
  const { path } = await session.send<{ path: string }>('DOM.getFileInfo', { objectId });
  return path;
}
