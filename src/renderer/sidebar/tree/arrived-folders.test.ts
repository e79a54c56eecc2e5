import { expect, test } from 'vitest';
import { ArrivedFolders } from './arrived-folders.ts';

const project = (name: string): string[] => [name, ...Array.from({ length: 30 }, (_, at) => `${name}/${at}`)];

test('folders that come many at a time are closed once, and no others', () => {
  const arrived = new ArrivedFolders();
  expect(arrived.closedOf([], null)).toBeNull();
  const mine = ['Notes', 'Notes/Old'];
  expect(arrived.closedOf(mine, null)).toEqual([]);
  expect(arrived.closedOf([...mine, ...project('App')], ['Notes'])).toEqual(['Notes', ...project('App')]);
  arrived.follow('App', 'Tool', 'folder');
  expect(arrived.closedOf([...mine, ...project('Tool')], [])).toEqual([]);
  // Another branch of the project lacks them for a while.
  expect(arrived.closedOf(mine, [])).toEqual([]);
  expect(arrived.closedOf([...mine, ...project('Tool')], [])).toEqual([]);
});

test('a large workspace is closed on a new device, and stays as it was on any other', () => {
  expect(new ArrivedFolders().closedOf(project('App'), null)).toEqual(project('App'));
  expect(new ArrivedFolders().closedOf(project('App'), [])).toEqual([]);
});

test('a folder that comes with many files is closed, too', () => {
  const pictures = (count: number) => () => Array.from({ length: count }, (_, at) => `Trip/${at}.png`);
  const arrived = new ArrivedFolders();
  expect(arrived.closedOf(['Notes'], [], pictures(0))).toEqual([]);
  expect(arrived.closedOf(['Notes', 'Trip'], [], pictures(300))).toEqual(['Trip']);
  expect(new ArrivedFolders().closedOf(['Trip'], null, pictures(30))).toEqual([]);
});
