import { DesktopError } from '@corvelane/desktop';
import { WRITTEN_BY_NEWER_APP } from '@corvelane/protocol/ipc/engine-notices';
import { textField } from '@corvelane/protocol/util/objects';
import type { Launch } from './launch.ts';

function bootFailureMessage(error: unknown): string {
  if (textField(error, 'code') === WRITTEN_BY_NEWER_APP) {
    return 'A newer version of Corvelane was used on this computer, and this version cannot read what it saved. Install the latest version. Nothing was changed.';
  }
  return error instanceof Error ? error.message : String(error);
}

/** Says why there is no window; in a box of its own where one can be shown. */
export async function reportBootFailure(error: unknown, { headless }: Launch, userData: string): Promise<void> {
  // Its sentence says all there is to know, to somebody who may never have seen this program run.
  if (error instanceof DesktopError) return console.error(error.message);
  console.error('the app could not start', error);
  const { writeTrouble } = await import('@corvelane/storage/write-trouble');
  const trouble = await writeTrouble(userData);
  if (trouble) console.error(trouble);
  if (headless) return;
  const { askChoice } = await import('@corvelane/desktop/questions/questions');
  const text = trouble ?? bootFailureMessage(error);
  await askChoice({
    title: 'Corvelane could not start',
    text,
    buttons: ['Close'],
    usual: 0,
    escape: 0,
    tone: 'error',
  }).catch(() => {}); // the terminal has it already
}
