/*
 * Checks a move between two real file systems, where a plain rename fails and the content has to
 * be copied. The temporary folder serves as one side and a memory-backed mount as the other. Where
 * the two are not separate devices, the test is skipped.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { movePath } from './move-path.ts';

const MEMORY = '/dev/shm';
/**
 * Differing device numbers are what make a rename between the two fail with EXDEV.
 */
const hasOtherVolume = existsSync(MEMORY) && statSync(MEMORY).dev !== statSync(tmpdir()).dev;

let here: string;
let there: string;
beforeEach(() => {
  here = mkdtempSync(join(tmpdir(), 'volume-'));
  there = mkdtempSync(join(hasOtherVolume ? MEMORY : tmpdir(), 'volume-'));
});
afterEach(() => [here, there].forEach((folder) => rmSync(folder, { recursive: true })));

test.runIf(hasOtherVolume)('folders and files move to another volume whole, or stay', async () => {
  mkdirSync(join(here, 'draw/more'), { recursive: true });
  writeFileSync(join(here, 'draw/more/a.txt'), 'a');
  await movePath(join(here, 'draw'), join(there, 'Skills/draw'));
  expect(readFileSync(join(there, 'Skills/draw/more/a.txt'), 'utf8')).toBe('a');
  expect(readdirSync(here)).toEqual([]);

  writeFileSync(join(here, 'draw'), 'a file');
  // The copy succeeds, but a file cannot be renamed over a folder. The listings below include
  // hidden names, so they also show that the half-arrived copy was removed and the source kept.
  await expect(movePath(join(here, 'draw'), join(there, 'Skills/draw'))).rejects.toThrow('EISDIR');
  expect([readdirSync(here), readdirSync(join(there, 'Skills'))]).toEqual([['draw'], ['draw']]);
});
