/*
 * Runs a real engine on a temporary folder and lets a second open of Plan.md overlap with a close
 * still under way. Both tests start from the text "one", edit through editor(), and judge the
 * outcome by what ends up in the file or in the trash entry that the close names.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Actor } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ORIGIN_LOCAL_EDITOR } from '../../documents/shadow-doc.ts';
import { Engine } from '../engine.ts';

// Pages that somebody opens again while their last editor closes.

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };
let root: string;
let engine: Engine;
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'closing-'));
  // The long debounce keeps timed writes out of a test, so text is saved by write() or a close.
  engine = await Engine.open(root, { userActor: ada, renderDebounceMs: 60_000 });
  await engine.pageWrite('Plan.md', 'one', ada);
});
afterEach(() => engine.shutdown());

async function editor() {
  const { document } = await engine.docOpen('Plan.md', undefined, { inWindow: true });
  const handle = engine.docHandle(document);
  return {
    document,
    type: (words: string) => document.shadow.setText(document.shadow.text() + words, ORIGIN_LOCAL_EDITOR),
    close: () => engine.docClose(handle),
  };
}

test('a text that is refused takes nothing away from the page that is being written', async () => {
  const page = await editor();
  page.type(' two');
  const [begun, held] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const save = engine.shadows.saveState.bind(engine.shadows);
  // Only the first save waits for held; save was bound before the spy, so it still reaches the
  // real method.
  vi.spyOn(engine.shadows, 'saveState').mockImplementationOnce(async (...given) => {
    begun.resolve();
    await held.promise;
    return save(...given);
  });
  page.document.write();
  await begun.promise;
  page.type(' three');
  // Not awaited, so that the refused open below comes while closings, not refCount, keeps
  // discardUnused from dropping the page.
  const closed = page.close();
  const old = { text: 'mine', base: 'theirs' };
  await expect(engine.docOpen('Plan.md', old, { inWindow: true })).rejects.toMatchObject({ code: 'reopen-conflict' });
  held.resolve();
  await closed;
  expect(readFileSync(join(root, 'Data/Plan.md'), 'utf8')).toBe('one two three');
});

test.each([0, 1, 2, 3])('what is typed in a page that was just being closed is kept, %i steps later', async (steps) => {
  const page = await editor();
  await engine.pageDelete('Plan.md', ada);
  const closed = page.close();
  // Each turn lets pending promise callbacks run, so the page is opened again at a different await
  // of the close.
  for (let step = 0; step < steps; step++) await Promise.resolve();
  const again = await editor();
  await closed;
  again.type(' two');
  const { trashed } = await again.close();
  // "one two" differs from the deleted "one", so keepInTrash cannot answer with an entry holding
  // the older text.
  expect((await engine.trash.read(trashed!))?.text).toBe('one two');
});
