import { expect, test } from 'vitest';
import { loadableSource } from './loadable-source.ts';

const own = 'url("fonts/a.woff2") format("woff2")';
const remote = 'url( https://fonts.example/a.woff2 )';

test.each([
  ['a file of its own beside a remote one', `${own}, ${remote}`, own],
  ['several of its own', `${own},${remote},url('b.woff')`, `${own}, url('b.woff')`],
  ['remote ones alone', `${remote}, ${remote}`, `${remote}, ${remote}`],
  ['a font of the system', `local(Inter), ${remote}`, `local(Inter), ${remote}`],
  ['nothing', '', ''],
])('%s', (_, source, expected) => {
  expect(loadableSource(source, 'file:///app/')).toBe(expected);
});

test('the address that the page comes from is its own', () => {
  const served = 'url(http://app.localhost:8080/fonts/a.woff2)';
  expect(loadableSource(`${served}, ${remote}`, 'http://app.localhost:8080/')).toBe(served);
  expect(loadableSource(`${served}, ${remote}`, 'http://app.localhost:9090/')).toBe(`${served}, ${remote}`);
});
