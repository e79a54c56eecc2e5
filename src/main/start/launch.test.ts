/*
 * Gives literal argument lists to the functions of launch.ts and compares the plain values they
 * return, without starting the application.
 */
import { expect, test } from 'vitest';
import { linkIn, pinnedWorkspace, readLaunch, relaunchArgs } from './launch.ts';

// An empty value counts as no workspace, the first of several flags wins, and the flag without its
// equals sign does not match.
test.each([
  [['--workspace='], null],
  [['a', '--workspace=/x y', '--workspace=/z'], '/x y'],
  [['--workspace'], null],
])('%j names the workspace %j', (args, expected) => {
  expect(pinnedWorkspace(args)).toBe(expected);
});

test('folders are named as any process understands them', () => {
  // Resolved from /home/me, '../data' becomes /home/data.
  const launch = readLaunch(['--workspace=notes', '--user-data-dir=../data', '--headless'], '/home/me');
  expect(launch).toMatchObject({ workspace: '/home/me/notes', userData: '/home/data', headless: true });
  expect(launch.args).toEqual(['--workspace=/home/me/notes', '--user-data-dir=/home/data', '--headless']);
});

test('the next start repeats neither the sign-in nor the old workspace', () => {
  const args = ['--headless', 'corvelane:sign-in?x', '--workspace=/a'];
  expect(linkIn(args, 'corvelane')).toBe('corvelane:sign-in?x');
  expect(relaunchArgs(args, 'corvelane')).toEqual(['--headless']);
});
