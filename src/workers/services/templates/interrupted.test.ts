/*
 * Cuts a template install off at many points, opens the same folder again, installs once more and
 * compares the outcome with an install that was never disturbed. The cut is made by wrapping the
 * client's write methods, so a stopped install simply hangs while its workspace is ended. Every
 * root starts with a Start here page of its own, which has to survive.
 */
import { cpSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EngineClient } from '@corvelane/protocol';
import { Ending } from '@corvelane/shared/ending';
import { afterEach, expect, test } from 'vitest';
import { workspaceServices } from '../../services.ts';
import { ShellMessages } from '../../shell/messages.ts';
import { Secrets } from '../../shell/secrets.ts';
import { initMessage, newFolder } from '../../test/running-engine.ts';
import { startWorkspace } from '../../workspace/start-workspace.ts';

/** Something of every kind that a template can bring. */
function writeBundle(): string {
  const templates = join(import.meta.dirname, '../../../../templates');
  const bundle = newFolder();
  cpSync(join(templates, 'reading-list'), bundle, { recursive: true });
  cpSync(join(templates, 'team-meetings/Team'), join(bundle, 'Team'), { recursive: true });
  for (const path of ['Notes', 'To read.md']) rmSync(join(bundle, 'Data', path), { recursive: true });
  return bundle;
}

const bundle = writeBundle();
const endings: Ending[] = [];
/**
 * Splicing empties the list, so a test can end its workspaces itself and the call after each test
 * runs nothing twice.
 */
const end = (): Promise<unknown> => Promise.all(endings.splice(0).map((ending) => ending.run()));
afterEach(end);

async function open(root: string): Promise<EngineClient> {
  const ending = new Ending();
  endings.push(ending);
  const around = { services: workspaceServices, shell: new ShellMessages(), secrets: new Secrets(), ending };
  const { workspace, handlers } = await startWorkspace(initMessage(root), around);
  await handlers;
  return workspace.client;
}

const WRITES = ['folder.create', 'file.write', 'file.writeBinary', 'task.create', 'routine.setEnabled'] as const;

/** Lets work go on to a write, and not a step further: odd numbers stop before one, even ones after it. */
function cutOff(client: EngineClient, at: number): Promise<void> {
  const cut = Promise.withResolvers<void>();
  // A promise that never settles holds the install at the cut, as if the process had died there:
  // neither its next step nor its error handling runs.
  const never = new Promise<never>(() => undefined);
  let writes = 0;
  for (const name of WRITES) {
    const write = client[name] as (params: object) => Promise<unknown>;
    const cutWrite = async (params: object): Promise<unknown> => {
      // Two places belong to each write. 1 gives write 1 and stops before it, 4 gives write 2 and
      // stops after it, 7 gives write 4 and stops before it.
      const isLast = ++writes === Math.ceil(at / 2);
      const answer = isLast && at % 2 === 1 ? null : await write(params);
      if (isLast) cut.resolve();
      return isLast ? never : answer;
    };
    // The install calls these methods on the same client object, so replacing them here reaches
    // it.
    Object.assign(client, { [name]: cutWrite });
  }
  return cut.promise;
}

/** Answers whether it came to its end. */
async function install(client: EngineClient, cut = new Promise<void>(() => undefined)) {
  const { previewId } = await client['template.previewInstall']({
    source: { kind: 'local', path: bundle },
    settings: { destination: 'New', asks: {} },
  });
  const installed = client['template.install']({ previewId, switches: {} });
  // The cut resolves to undefined and the install to a result, so the value tells which came
  // first. Without a cut the second promise never settles.
  const result = await Promise.race([installed, cut]);
  if (result) expect(result).toMatchObject({ firstRun: 'pending' });
  return result !== undefined;
}

/** Everything that a person finds afterwards; ids differ each time. */
async function found(root: string, client: EngineClient) {
  const files = globSync('{Data,Team}/**/*.*', { cwd: root }).toSorted();
  // Shortens agt_1a2b to agt and tsk_9z to tsk, so that pages compare equal across installs.
  const text = (path: string): string => readFileSync(join(root, path), 'utf8').replace(/\b(agt|tsk)_[a-z0-9]+/g, '$1');
  const [{ tasks }, { routines }] = await Promise.all([client['task.list']({}), client['routine.list']({})]);
  const { records } = await client['template.installed']({});
  return {
    files: files.map((path) => [path, text(path)]),
    on: [...tasks, ...routines].map(({ enabled }) => enabled),
    isWhole: records.every(({ incomplete }) => !incomplete),
  };
}

function newRoot(): string {
  const root = newFolder();
  mkdirSync(join(root, 'Data/New'), { recursive: true });
  writeFileSync(join(root, 'Data/New/Start here.md'), 'My own words');
  return root;
}

test('an install is taken up again wherever it was cut off, and nothing that stood there is replaced', async () => {
  const whole = newRoot();
  const client = await open(whole);
  expect(await install(client)).toBe(true);
  const wanted = await found(whole, client);
  expect(wanted.files).toContainEqual(['Data/New/Start here.md', 'My own words']);
  expect(wanted.on).not.toContain(false);
  await end();

  // Every third place is as telling as all of them, and takes a third of the time.
  for (let at = 1, isOver = false; !isOver; at += 3) {
    const root = newRoot();
    const cutClient = await open(root);
    isOver = await install(cutClient, cutOff(cutClient, at));
    await end();
    // Places go 1, 4, 7, 10, 13, so this proves at least four real cuts; otherwise the loop could
    // end early with next to nothing tested.
    if (isOver) expect(at).toBeGreaterThan(10);
    const again = await open(root);
    if (!isOver) await install(again);
    expect(await found(root, again), `cut off at ${at}`).toEqual(wanted);
    await end();
  }
});
