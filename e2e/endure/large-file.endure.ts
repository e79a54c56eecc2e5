import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startCloud } from '../stand-ins/cloud/cloud.ts';

const GIGABYTE = 2 ** 30;
const MOST_BYTES = 100e6;

test('a file of a gigabyte goes up and comes down with little memory', async () => {
  const cloud = await startCloud();
  const { id, state } = await cloud.workspace();
  state.maxFileBytes = state.bytes = 2 * GIGABYTE;
  const folder = mkdtempSync(join(tmpdir(), 'large-file-'));
  onTestFinished(async () => {
    rmSync(folder, { recursive: true });
    await cloud.close();
  });
  const account = JSON.stringify({ address: cloud.address, mara: { ...cloud.mara, cookie: cloud.mara.cookie } });
  const start = async (root: string): Promise<() => Promise<number>> => {
    const script = join(import.meta.dirname, 'memory-of-a-round.ts');
    const device = fork(script, [account, JSON.stringify({ id }), root]);
    await once(device, 'message');
    return async () => {
      // The listener is added in the same tick as the message is sent, so the answer cannot come
      // unheard.
      device.send('go on');
      const [grown] = (await once(device, 'message')) as [number];
      return grown;
    };
  };
  const [sender, receiver] = [join(folder, 'sender'), join(folder, 'receiver')];
  const [sends, receives] = await Promise.all([sender, receiver].map(start));
  const large = 'Data/recording.wav';
  writeFileSync(join(sender, large), 'the beginning');
  // Lengthens the file with zeros, without a gigabyte passing through the memory of this process.
  truncateSync(join(sender, large), GIGABYTE);
  const up = await sends!();
  // This waits for the sender's round to end, as until then there is no whole file to fetch.
  const down = await receives!();
  console.log(`memory grew by ${Math.round(up / 1e6)} MB on the way up, ${Math.round(down / 1e6)} MB on the way down`);
  // Without this, a device that fetched nothing would pass with very little memory.
  expect(statSync(join(receiver, large)).size).toBe(GIGABYTE);
  expect(Math.max(up, down)).toBeLessThan(MOST_BYTES);
}, 300_000);
