import { RpcError } from '@corvelane/protocol';
import type { ExternalAgentCard } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { externalErrorSentence, probeVerdictText, programCopy, statusLine, testVerdictText } from './program-words.ts';
import { linksIn, terminalText, withChunk } from './terminal-text.ts';

test.each([
  ['colours and titles', '\x1b]0;Sign in\x07\x1b[1;32mWelcome\x1b[0m\r\nback\x1b(B', 'Welcome\nback'],
  ['a link with a name of its own', '\x1b]8;;https://a.example\x1b\\here\x1b]8;;\x1b\\', 'here'],
  ['a line that is written again', 'Waiting.\rWaiting..', 'Waiting.\nWaiting..'],
  ['half a sequence, whose rest is still to come', 'Hello\x1b[1;3', 'Hello'],
  ['half a title', 'Hello\x1b]0;Sig', 'Hello'],
])('a terminal with %s', (_, said, text) => expect(terminalText(said)).toBe(text));

test('the last lines of a terminal are shown, with the addresses in them', () => {
  const lines = Array.from({ length: 300 }, (_, line) => `https://a.example/${line % 250}`);
  const said = lines.reduce((all, line) => withChunk(all, `${line}\r\n`), '');
  const text = terminalText(said);
  expect(text.split('\n')).toHaveLength(200);
  expect(linksIn(text)).toHaveLength(199);
  expect(linksIn('Open https://a.example/?x=1 or (http://b.example')).toEqual([
    'https://a.example/?x=1',
    'http://b.example',
  ]);
});

test('a program is told of in words', () => {
  const { sentence, notice } = programCopy('claude-agent');
  expect(sentence).toBe("Runs Anthropic's Claude Code on your Claude plan");
  expect(notice).toBe('This runs on your Claude plan. Anthropic sets the limits and can change the terms.');
  const card: ExternalAgentCard = {
    id: 'codex',
    installed: { version: '1.4.0-linux-x64', programVersion: '1.4.0', path: '/codex', source: 'installed' },
    signedIn: true,
    account: 'mara@dusk.example',
    plan: 'plus',
    models: [],
    lastTest: { at: '', ok: false, message: '' },
  };
  expect(statusLine(card)).toBe(
    'Installed 1.4.0 · the copy already on this computer · Signed in as mara@dusk.example · Plus plan · Last test failed',
  );
  expect(statusLine({ ...card, signedIn: false, lastTest: undefined })).toMatch(/already on this computer$/);
  expect(statusLine({ id: 'codex', signedIn: false, models: [] })).toBe('');
});

test.each([
  [{ ok: true, models: [{}] }, 'Found 1 model.'],
  [{ ok: true, models: [{}, {}, {}] }, 'Found 3 models.'],
  [{ ok: true, models: [] }, 'The program named no models.'],
  [{ ok: false, models: [], message: 'No.', errorKind: 'auth_missing' as const }, 'No. Sign in again.'],
  [{ ok: false, models: [] }, 'The program did not answer. Try again, or remove it and install it fresh.'],
])('of a reading of models that answered %j', (verdict, text) => expect(probeVerdictText(verdict)).toBe(text));

test('a test and a refusal are told in one sentence', () => {
  expect(testVerdictText({ ok: true, message: 'ok' })).toBe('Answered: ok');
  expect(externalErrorSentence(new RpcError('…', 'unpack_failed'))).toBe(
    'The downloaded program could not be unpacked.',
  );
  expect(externalErrorSentence(new RpcError('codex is installing.', 'agent_busy'))).toBe('codex is installing.');
});
