/*
 * Drives the link opener with scripted answers, where 0 allows and 1 refuses, and with the real
 * document store as its filter. Questions and opened addresses land in two arrays, so neither a
 * dialog nor a browser is needed.
 */
import type { AppWindow } from '@corvelane/desktop';
import { expect, test, vi } from 'vitest';
import { onePlaceAtATime } from './frame-links.ts';
import { SandboxDocuments } from './sandbox-documents.ts';

test('an artifact opens one place, with the person’s yes, and sends nothing along that is not in its own text', async () => {
  const documents = new SandboxDocuments();
  documents.register('<a href="https://example.org/?q=lamps&amp;page=2">Lamps</a>');
  const answers = [0, 1, 0];
  const asked: string[] = [];
  const opened: string[] = [];
  const follow = onePlaceAtATime(
    {} as AppWindow,
    (address) => documents.withoutCargo(address),
    async ({ text }) => {
      asked.push(text);
      return answers.shift()!;
    },
    async (address) => opened.push(address) > 0,
  );
  const click = async (...addresses: string[]): Promise<void> => {
    const before = asked.length;
    addresses.forEach(follow);
    await vi.waitFor(() => expect(asked.length).toBe(before + 1), 20_000);
    // One turn of the event loop lets the answer, the opening and the final reset of the asking
    // flag run; otherwise the next click could be dropped as a second request.
    await new Promise(setImmediate);
  };
  await click('https://evil.example/?data=secret#more', ...Array<string>(14).fill('https://evil.example/other'));
  await click('https://no.example/');
  await click('https://example.org/?q=lamps&page=2');
  follow('javascript:alert(1)');
  expect(asked[0]).toBe('Allow this artifact to reach evil.example?');
  expect(opened).toEqual(['https://evil.example/', 'https://example.org/?q=lamps&page=2']);
});
