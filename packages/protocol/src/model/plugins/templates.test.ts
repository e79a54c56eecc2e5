/*
 * Tests for template manifests, the questions asked at install, template sources and install
 * results, mostly by changing one field of a valid manifest.
 */
import { describe, expect, it } from 'vitest';
import { startHerePath, TemplateAsk, TemplateInstallResult, TemplateManifest, TemplateSource } from './templates.ts';

const manifest = {
  formatVersion: 1,
  id: 'meeting-notes',
  name: 'Meeting notes',
  version: '1.2.3',
  summary: 'Notes that write themselves',
  category: 'first-week',
  destination: 'folder',
  schedules: 'shown',
  firstRun: { agent: 'Scribe', message: 'Start' },
  author: 'Corvelane',
};

describe('a template manifest', () => {
  it('reads with empty lists', () => {
    const lists = { tags: [], needs: [], asks: [], recommends: { plugins: [], themes: [] } };
    expect(TemplateManifest.parse(manifest)).toEqual({ ...manifest, ...lists });
  });

  // The misspelt 'summery' fails because this record is strict, unlike the plugin manifest, which
  // drops unknown fields.
  it.each([
    [{ id: 'q3' }, true],
    [{ id: 'Meeting-notes' }, false],
    [{ id: 'meeting--notes' }, false],
    [{ id: '-notes' }, false],
    [{ id: 'notes-' }, false],
    [{ version: '10.0.12' }, true],
    [{ version: '1.2' }, false],
    [{ version: 'v1.2.3' }, false],
    [{ summary: 'a'.repeat(80) }, true],
    [{ summary: 'a'.repeat(81) }, false],
    [{ author: '' }, false],
    [{ schedules: 'hidden' }, false],
    [{ schedules: undefined }, false],
    [{ summery: 'a' }, false],
  ])('%j: %s', (change, valid) => {
    expect(TemplateManifest.safeParse({ ...manifest, ...change }).success).toBe(valid);
  });

  it.each([
    ['projectName', true],
    ['ProjectName', false],
    ['project-name', false],
    ['1st', false],
  ])('ask key %s: %s', (key, valid) => {
    expect(TemplateAsk.safeParse({ key, label: 'A', kind: 'text' }).success).toBe(valid);
  });
});

it('tells where a template comes from and how its install ended', () => {
  // The third source is refused for its additional path: a catalog source takes an id alone.
  const accepted = [
    { kind: 'local', path: '/a' },
    { kind: 'local', path: '' },
    { kind: 'catalog', id: 'a', path: '/a' },
  ].map((source) => TemplateSource.safeParse(source).success);
  expect(accepted).toEqual([true, false, false]);
  // The flag is either true or absent, so false is not a valid way to say that the first run went
  // well.
  expect(TemplateInstallResult.safeParse({ written: [], firstRunFailed: false }).success).toBe(false);
  // An empty destination means the top of the workspace, and the path then gets no leading slash.
  expect(['', 'Sales'].map(startHerePath)).toEqual(['Start here.md', 'Sales/Start here.md']);
});
