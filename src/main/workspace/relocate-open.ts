import { askChoice } from '@corvelane/desktop';
import { reasonInWords } from '@corvelane/protocol/util/system-reason';
import type { Shell } from '../shell.ts';
import { relocateFolder } from './relocate.ts';

/** Copying to another disk takes as long as it takes. */
const NO_HURRY_MS = 2 ** 31 - 1;

interface OpenMove {
  root: string;
  target: string;
  /** Title of the box that says why the folder stayed where it is. */
  failed: string;
  arrived: () => Promise<void>;
}

/** Their workspace is on its way, or the person is being asked whether it may go. */
const moving = new WeakSet<Shell>();

/**
 * Moves the folder of the open workspace, for which the application ends and starts again. The window goes first, so
 * that no word is typed any more; then the engine saves and lets go of the folder.
 */
export async function relocateOpenWorkspace(shell: Shell, move: OpenMove): Promise<void> {
  // One that is asked for meanwhile would look for the folder where it no longer is.
  if (moving.has(shell)) return;
  moving.add(shell);
  try {
    if ((await shell.mayEnd()) && !shell.ending.begun) await relocate(shell, move);
  } finally {
    moving.delete(shell);
  }
}

async function relocate(shell: Shell, { root, target, failed, arrived }: OpenMove): Promise<void> {
  const { ending, engine, main } = shell;
  const settled = Promise.withResolvers<void>();
  // Closing the window ends the application; this holds it back until the folder has its place.
  ending.add('workspace move', () => settled.promise, NO_HURRY_MS);
  let place = root;
  try {
    await main?.window.close(); // which lets its page save, as a browser that ends does not
    await main?.browser.end();
    await engine.stop();
    const { leftBehind } = await relocateFolder(root, target, async () => {
      place = target;
      await arrived();
    });
    if (leftBehind) {
      await tell(
        'The workspace was moved',
        `Some files of the old folder could not be removed.\n\nThey are at ${root}.`,
      );
    }
  } catch (error) {
    console.error(`${failed}: ${root}`, error);
    await tell(failed, `${reasonInWords(error)}\n\nThe workspace stays at ${place}.`);
  } finally {
    const restarted = shell.relaunch(place);
    settled.resolve();
    await restarted;
  }
}

async function tell(title: string, text: string): Promise<void> {
  await askChoice({ title, text, buttons: ['OK'], usual: 0, escape: 0, tone: 'error' }).catch((error: unknown) =>
    console.error(`${title}: ${text}`, error),
  );
}
