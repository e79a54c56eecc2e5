/*
 * Checks which desk openDesk() gives a device, and what may run on it, on real folders in a
 * temporary place. The laptop and the tower are lists of remembered names that open() extends
 * whenever a desk is made, so even a call of runs() that only seems to look can create a desk and
 * change the folder. The order of calls therefore matters, also within one array. The tests then
 * disturb the folder as older versions, full disks, links, strangers and file services might.
 */
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { FileSwitchedOn } from '../switches/switched-on.ts';
import { dyingDisk } from '../test/dying-disk.ts';
import { BroughtConversations } from './conversations.ts';
import { type Desk, openDesk } from './desk.ts';

const OWNER = '.corvelane/desk';
const SWITCHES = '.corvelane/switched-on.json';

let place: string;
let folder: string;
/** What a device remembers. */
let laptop: string[];
let tower: string[];
beforeEach(() => {
  place = mkdtempSync(join(tmpdir(), 'desks-'));
  folder = join(place, 'Notes');
  // An application folder with nothing in it: no owner and no work, so the first device to open it
  // takes it as its desk.
  mkdirSync(join(folder, '.corvelane'), { recursive: true });
  [laptop, tower] = [[], []];
});
afterEach(() => rmSync(place, { recursive: true, force: true }));

async function open(device: string[], { root = folder, isKnown = false } = {}): Promise<Desk> {
  const desk = await openDesk(root, { desks: device, isKnown });
  // Nothing is made when the desk was found by its name, or when the name could not be written.
  if (desk.made) device.push(desk.made);
  return desk;
}
/** Which tasks the device runs there. "app": with the files that every version reads. */
async function runs(device: string[], where: Parameters<typeof open>[1] = {}): Promise<string> {
  // Gives "app tsk_water" for a desk that is the application's folder with one task on, and plain
  // "own" for a desk under devices with none.
  const { path } = await open(device, where);
  const { tasks } = (await FileSwitchedOn.open(path)).switchedOn();
  return [path === join(where.root ?? folder, '.corvelane') ? 'app' : 'own', ...tasks].join(' ');
}
const switchOn = async (device: string[], task: string): Promise<void> =>
  (await FileSwitchedOn.open((await open(device)).path)).setTask(task, true);
const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};
const switches = (task: string): string => JSON.stringify({ formatVersion: 2, tasks: [task], routines: [] });

test('a device goes on with its own workspace, whatever other versions or the person do with the folder', async () => {
  await switchOn(laptop, 'tsk_water');
  expect(existsSync(join(folder, '.corvelane/devices'))).toBe(false);
  // By an older version.
  write(SWITCHES, switches('tsk_dig'));
  // The copy includes the owner's name, so the laptop knows it as its own and needs no second
  // name.
  const copy = join(place, 'Copy');
  cpSync(folder, copy, { recursive: true });
  expect([await runs(laptop), await runs(laptop, { root: copy })]).toEqual(['app tsk_dig', 'app tsk_dig']);
  expect(laptop).toHaveLength(1);
});

test('what a device did before desks had names goes on where it stands, and counts for that device alone', async () => {
  write(SWITCHES, switches('tsk_water'));
  // Both claim to know the folder, but the laptop comes first and writes its name. The tower then
  // finds an owner, gets a copy of the switches, and has them all turned off.
  expect([await runs(laptop, { isKnown: true }), await runs(tower, { isKnown: true })]).toEqual([
    'app tsk_water',
    'own',
  ]);
  // Now the remembered names suffice, without isKnown.
  expect([await runs(laptop), await runs(tower)]).toEqual(['app tsk_water', 'own']);
});

test('a disk that is full keeps nobody from what the device knows', async () => {
  write(SWITCHES, switches('tsk_water'));
  dyingDisk.install();
  dyingDisk.left = 0;
  onTestFinished(() => dyingDisk.uninstall());
  // The name cannot be written, yet openDesk() still returns the application's folder, just
  // without `made`.
  expect(await runs(laptop, { isKnown: true })).toBe('app tsk_water');
  expect(laptop).toEqual([]);
  dyingDisk.left = Infinity;
  expect(await runs(laptop, { isKnown: true })).toBe('app tsk_water');
  expect(laptop).toHaveLength(1);
});

// Each path alone keeps the device out of the application's folder: the first two count as work,
// the third as another device's desk, the last as an owner.
test.each([SWITCHES, '.corvelane/occurrences/occ_1.json', '.corvelane/devices/theirs/switched-on.json', OWNER])(
  'nothing runs where a stranger left %s, and all of theirs stays as it is',
  async (path) => {
    write(path, switches('tsk_steal'));
    const before = readFileSync(join(folder, path), 'utf8');
    expect([await runs(laptop), await runs(laptop)]).toEqual(['own', 'own']);
    expect(readFileSync(join(folder, path), 'utf8')).toBe(before);
  },
);

test('a folder from elsewhere cannot pass for a known one by a link to it', async () => {
  await switchOn(laptop, 'tsk_water');
  const known = join(place, 'Known');
  cpSync(folder, known, { recursive: true });
  rmSync(join(folder, OWNER));
  // The link leads to the laptop's true name, but ownerOf() does not read through links. The
  // folder counts as somebody's, and the laptop gets a desk beside it.
  symlinkSync(join(known, OWNER), join(folder, OWNER));
  expect(await runs(laptop)).toBe('own');

  // The laptop's second desk now really exists behind the link. As namesIn() lists nothing there,
  // the name is not found and another one is made.
  cpSync(join(folder, '.corvelane/devices'), join(known, '.corvelane/devices'), { recursive: true });
  rmSync(join(folder, '.corvelane/devices'), { recursive: true });
  symlinkSync(join(known, '.corvelane/devices'), join(folder, '.corvelane/devices'));
  expect(await open(laptop)).toHaveProperty('made');
});

test('where a file service brought the files late, each device still ends up with a desk of its own', async () => {
  await switchOn(laptop, 'tsk_water');
  const [owner, kept] = [OWNER, SWITCHES].map((path) => readFileSync(join(folder, path), 'utf8'));
  // To the tower the folder looks unused, so it too takes the application's folder as its desk.
  for (const path of [OWNER, SWITCHES]) rmSync(join(folder, path));
  await switchOn(tower, 'tsk_dig');
  // What came first stays, and the other one's gets another name.
  write('.corvelane/desk (conflict)', readFileSync(join(folder, OWNER), 'utf8'));
  write('.corvelane/switched-on (conflict).json', readFileSync(join(folder, SWITCHES), 'utf8'));
  write(OWNER, owner!);
  write(SWITCHES, kept!);

  // The owner is the laptop again, so the tower's first name is found nowhere. It gets a second
  // one, on a desk where the laptop's task is off.
  expect([await runs(tower), await runs(laptop)]).toEqual(['own', 'app tsk_water']);
  await switchOn(tower, 'tsk_dig');
  expect([await runs(tower), await runs(laptop)]).toEqual(['own tsk_dig', 'app tsk_water']);
});

test('a device that lost its memory begins anew', async () => {
  await switchOn(laptop, 'tsk_water');
  // The empty list remembers no name, and isKnown does not help once the folder has an owner.
  expect([await runs([], { isKnown: true }), await runs(laptop)]).toEqual(['own', 'app tsk_water']);
});

test('a conversation goes on where somebody had it go on, however late it arrives', async () => {
  const converse = (id: string): void => write(`.corvelane/threads/${id}/thread.json`, '{}');
  const on = async (device: string[]): Promise<BroughtConversations> => {
    const { path, others } = await open(device);
    return BroughtConversations.open(path, others);
  };
  const led = async (device: string[]): Promise<string[]> => {
    const brought = await on(device);
    // Leaves the conversations that may go on by themselves on that device, including ids that
    // have not arrived yet.
    return ['stranger', 'laptop', 'tower'].filter((id) => !brought.has(id));
  };
  converse('stranger');
  // Only "stranger" was there when the laptop made its desk, so it alone was noted as brought.
  expect(await led(laptop)).toEqual(['laptop', 'tower']);
  converse('laptop');
  // The tower came later, so every conversation counts as another's until it is taken up there.
  expect(await led(tower)).toEqual([]);
  converse('tower');
  await (await on(tower)).takenUp('tower');
  // The laptop reads on the tower's desk that "tower" was taken up there and leaves it alone,
  // although it arrived after the laptop's own note was written.
  expect([await led(laptop), await led(tower)]).toEqual([['laptop'], ['tower']]);
  await (await on(laptop)).takenUp('stranger');
  expect(await led(laptop)).toEqual(['stranger', 'laptop']);
});
