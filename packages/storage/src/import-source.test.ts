/*
 * Pins down how typed or pasted import sources are read. One table maps texts to the exact source
 * they give, the other lists texts that are refused together with a part of the message. Both run
 * the text through normalising and parsing in that order, since the parser does not understand
 * pasted commands or flags.
 */
import { expect, test } from 'vitest';
import { localSourceFolder, normalizeImportSource, parseImportSource } from './import-source.ts';

const parse = (text: string) => parseImportSource(normalizeImportSource(text));
/**
 * Rows spread this and add only what their text contributes, so a row that equals it also states
 * that no ref, subpath or filter was found.
 */
const tools = { type: 'github', url: 'https://github.com/acme/tools.git' };

// The local rows show that an "@" names a skill only in the last path segment: "/data/my@skills/x"
// stays whole. In the remote rows, the same "#" starts a ref behind a repository but stays in the
// address of "pack.zip#1".
test.each([
  [
    'local:/Users/ana/skills/tidy',
    { type: 'local', url: '/Users/ana/skills/tidy', localPath: '/Users/ana/skills/tidy' },
  ],
  [
    'local:/Users/ana/skills@tidy',
    { type: 'local', url: '/Users/ana/skills', localPath: '/Users/ana/skills', skillFilter: 'tidy' },
  ],
  ['local:/data/my@skills/x', { type: 'local', url: '/data/my@skills/x', localPath: '/data/my@skills/x' }],
  [' acme/tools/ ', tools],
  ['acme/tools/skills/tidy', { ...tools, subpath: 'skills/tidy' }],
  ['acme/tools@tidy', { ...tools, skillFilter: 'tidy' }],
  ['acme/tools#stable@tidy', { ...tools, ref: 'stable', skillFilter: 'tidy' }],
  ['acme/tools#@tidy', { ...tools, skillFilter: 'tidy' }],
  ['github:acme/tools#stable', { ...tools, ref: 'stable' }],
  ['github:acme/tools#@tidy', tools],
  ['npx skills add acme/tools --skill tidy', { ...tools, skillFilter: 'tidy' }],
  ['npx skills add https://github.com/acme/tools --skill tidy', { ...tools, skillFilter: 'tidy' }],
  [
    'https://github.com/acme/tools/tree/main/skills --skill tidy',
    { ...tools, ref: 'main', subpath: 'skills', skillFilter: 'tidy' },
  ],
  ['https://github.com/acme/tools/tree/main/skills/tidy', { ...tools, ref: 'main', subpath: 'skills/tidy' }],
  ['https://github.com/acme/tools/blob/main/skills/tidy/SKILL.md', { ...tools, ref: 'main', subpath: 'skills/tidy' }],
  ['https://github.com/acme/tools.git', tools],
  ['gitlab:group/sub/project', { type: 'gitlab', url: 'https://gitlab.com/group/sub/project.git' }],
  [
    'https://git.firm.example/a/b/-/tree/dev/x',
    { type: 'gitlab', url: 'https://git.firm.example/a/b.git', ref: 'dev', subpath: 'x' },
  ],
  ['https://files.example/pack.zip#1', { type: 'well-known', url: 'https://files.example/pack.zip#1' }],
  [
    'https://github.com/acme/tools/archive/main.zip',
    { type: 'download', url: 'https://github.com/acme/tools/archive/main.zip' },
  ],
  ['https://git.example/a.git#v1', { type: 'git', url: 'https://git.example/a.git', ref: 'v1' }],
  ['acme', { type: 'git', url: 'acme' }],
])('%s', (text, source) => {
  expect(parse(text)).toEqual(source);
});

// The "\\" row matters on systems where a backslash is no separator: the path is refused there
// too.
test.each([
  ['local:skills', 'needs an absolute path'],
  ['./skills', 'a source only as local:'],
  ['acme/tools/skills/../../etc', 'Unsafe subpath: "skills/../../etc"'],
  ['acme/tools/skills\\..\\x', 'path traversal'],
])('%s is refused', (text, sentence) => {
  expect(() => parse(text)).toThrow(sentence);
  // The folder lookup must turn the same refusal into null instead of letting the error through.
  expect(localSourceFolder(text)).toBeNull();
});
