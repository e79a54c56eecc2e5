import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type Account, startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { PersonalFolder } from './personal-folder.ts';

const PATIENCE = { timeout: 20_000 };
let cloud: StandInCloud;
const open: PersonalFolder[] = [];

const sessionOf = ({ id, cookie }: Account) => ({ api: cloud.address, userId: id, cookie });

/** The folder on a device of its own, with what stands there before. */
async function device(
  files: Readonly<Record<string, string>>,
  account: Account | null = cloud.mara,
  root = mkdtempSync(join(tmpdir(), 'personal-')),
): Promise<{ folder: PersonalFolder; root: string; read: (path: string) => string | null }> {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  const actor = { kind: 'user', id: 'me', displayName: 'Me' } as const;
  // A null account opens the folder signed out.
  const folder = await PersonalFolder.open({ root, actor, device: 'here', session: account && sessionOf(account) });
  open.push(folder);
  const at = (path: string): string => join(root, path);
  return { folder, root, read: (path) => (existsSync(at(path)) ? readFileSync(at(path), 'utf8') : null) };
}

beforeAll(async () => void (cloud = await startCloud()));
afterEach(async () => {
  for (const folder of open.splice(0)) {
    // Stopped before its root is removed, so that nothing still works in there.
    await folder.stop();
    rmSync(folder.engine.root, { recursive: true, force: true });
  }
});
afterAll(() => cloud.close());

test('agents, skills and memory reach a second device, and what stood there before is kept', async () => {
  const memory = 'Agents/memory/7b1f6a52-1c5e-4d0a-9a44-1d2b8f0c3e09/agt_scout/Colour.md';
  const first = await device({
    'Agents/Scout.md': 'first scout\n',
    'Agents/Writer.md': 'first writer\n',
    'Skills/draw/SKILL.md': 'first draw\n',
    'Skills/sing/SKILL.md': 'first sing\n',
    [memory]: 'green\n',
  });
  expect(await first.folder.connect([])).toMatchObject({ workspaceName: 'Personal', failure: null });
  // A further round, so that the account holds everything before the second device looks at it.
  await first.folder.sync.syncNow();

  const second = await device({
    'Agents/Scout.md': 'second scout\n',
    'Agents/Writer.md': 'second writer\n',
    'Agents/writer 2.md': 'another\n',
    'Skills/draw/SKILL.md': 'second draw\n',
    'Skills/sing/SKILL.md': 'second sing\n',
  });
  const { alsoHeld } = await second.folder.preview();
  // A skill is named by its folder, not by the SKILL.md in it.
  expect(alsoHeld.map(({ path }) => path)).toContain('user:Skills/draw');
  // With `keep_both` the account's version keeps the name and the device's gets a new one,
  // `replace` lets the device's win, and `use_account` lets the account's win.
  await second.folder.connect([
    { path: 'user:Agents/Writer.md', choice: 'keep_both' },
    { path: 'user:Skills/draw', choice: 'keep_both' },
    { path: 'user:Skills/sing', choice: 'replace' },
    { path: 'user:Agents/Scout.md', choice: 'use_account' },
  ]);
  expect(
    ['Agents/Writer.md', 'Agents/Writer 3.md', 'Skills/draw/SKILL.md', 'Skills/draw-2/SKILL.md', memory].map(
      second.read,
    ),
  ).toEqual(['first writer\n', 'second writer\n', 'first draw\n', 'second draw\n', 'green\n']);
  expect([second.read('Agents/Scout.md'), second.read('Skills/sing/SKILL.md')]).toEqual([
    'first scout\n',
    'second sing\n',
  ]);
  // The text that gave way to the account's is not lost: it waits as a candidate.
  const waits = await second.folder.sync.attention();
  expect(waits).toMatchObject([{ path: 'user:Agents/Scout.md', reason: 'already_in_workspace' }]);
  expect(await second.folder.sync.candidateText(waits[0]!.id)).toBe('second scout\n');

  await expect
    .poll(async () => {
      // Each look runs a round of its own, so the test need not wait for the first device to hear
      // of the change.
      await first.folder.sync.syncNow();
      return [first.read('Agents/Writer 3.md'), first.read('Skills/sing/SKILL.md')];
    }, PATIENCE)
    .toEqual(['second writer\n', 'second sing\n']);
});

test('a refused connect renames nothing', async () => {
  const choices = [{ path: 'user:Agents/Scout.md', choice: 'keep_both' as const }];
  // Without a session the first refusal comes from being signed out; the second, further down,
  // from being connected already.
  const out = await device({ 'Agents/Scout.md': 'scout\n' }, null);
  await expect(out.folder.connect(choices)).rejects.toMatchObject({ code: 'signed_out' });
  await out.folder.signIn(sessionOf(cloud.mara));
  await out.folder.connect([]);
  await expect(out.folder.connect(choices)).rejects.toMatchObject({ code: 'already_connected' });
  // Scout.md still stands under its name, and no numbered copy was made.
  expect([out.read('Agents/Scout.md') === null, out.read('Agents/Scout 2.md')]).toEqual([false, null]);
});

test('another person who signs in finds the folder following nobody', async () => {
  const { folder, read } = await device({ 'Agents/Mine.md': 'mine\n' });
  await folder.connect([]);
  const asked = cloud.log.length;
  await folder.signIn(sessionOf(cloud.jonas));
  expect(folder.sync.status()).toMatchObject({ workspaceId: null, failure: null });
  expect(read('Agents/Mine.md')).toBe('mine\n');
  // Changing the person ends the binding without a single request for either account.
  expect(cloud.log.slice(asked)).toEqual([]);
});

test('what agents remember of one person goes into the account of another only when they have seen it', async () => {
  const memory = 'Agents/memory/7b1f6a52-1c5e-4d0a-9a44-1d2b8f0c3e08/agt_scout/Salary.md';
  const { folder, root } = await device({ [memory]: 'secret\n' }, cloud.jonas);
  // The memory is counted among the pages, too.
  expect(await folder.preview()).toMatchObject({ pages: 1, memories: 1 });
  await folder.connect([]);
  await folder.signIn(null);
  await folder.stop();
  // The same root is opened again below, so the clean-up must not stop this folder a second time.
  open.length = 0;

  const { folder: next } = await device({}, cloud.mara, root);
  // The same file, now counted as somebody else's, because Jonas was the last to connect this
  // folder.
  expect(await next.preview()).toMatchObject({ pages: 1, memories: 0, othersMemories: 1 });
  await next.signIn(sessionOf(cloud.jonas));
  // His account has held the page since he connected, so nothing would be sent.
  expect(await next.preview()).toMatchObject({ pages: 0 });
  await next.signIn(sessionOf(cloud.mara));
  await next.connect([]);
  // Mara connected after a preview that showed the other's memory, and the mark is gone with that.
  expect(existsSync(join(root, '.corvelane/left-by'))).toBe(false);
});
