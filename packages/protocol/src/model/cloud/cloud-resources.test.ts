/*
 * Checks the rules for resource names, the order of generated ids and the strictness of commands
 * and changes. Names are judged per kind and compared by a normalized key, while the schemas are
 * tried with one field altered, missing or added at a time.
 */
import { describe, expect, it } from 'vitest';
import { uuidV7 } from '../../util/uuid.ts';
import {
  collisionKey,
  CreateResourceRequest,
  newCommandId,
  newResourceId,
  resourceNameProblem,
  WorkspaceChange,
} from './cloud-resources.ts';

describe('resource names', () => {
  // Safety is judged before the extension, so an unsafe name fails alike for all four kinds, even
  // 'a:b.md' as markdown. The extension is matched by case: 'Plan.MD' counts as having none, which
  // suits folders and files only.
  it.each([
    ['Plan.md', { markdown: null, folder: 'wrong_extension', file: 'wrong_extension', canvas: 'wrong_extension' }],
    ['Plan.MD', { markdown: 'wrong_extension', folder: null, file: null, canvas: 'wrong_extension' }],
    [
      'Map.excalidraw',
      { markdown: 'wrong_extension', folder: 'wrong_extension', file: 'wrong_extension', canvas: null },
    ],
    ['Notes', { markdown: 'wrong_extension', folder: null, file: null, canvas: 'wrong_extension' }],
    ['a:b.md', { markdown: 'unsafe', folder: 'unsafe', file: 'unsafe', canvas: 'unsafe' }],
    ['con', { markdown: 'unsafe', folder: 'unsafe', file: 'unsafe', canvas: 'unsafe' }],
    ['', { markdown: 'unsafe', folder: 'unsafe', file: 'unsafe', canvas: 'unsafe' }],
  ] as const)('%j', (name, problems) => {
    const kinds = ['markdown', 'folder', 'file', 'canvas'] as const;
    expect(Object.fromEntries(kinds.map((kind) => [kind, resourceNameProblem(kind, name)]))).toEqual(problems);
  });

  it('collide in whatever case and composition they are written', () => {
    // NFC joins E and U+0301 into one letter, which lower-cases to U+00E9.
    expect(collisionKey('CAFE\u0301')).toBe(collisionKey('caf\u00E9'));
    // The accent itself stays in the key.
    expect(collisionKey('cafe')).not.toBe(collisionKey('caf\u00E9'));
  });
});

it('makes ids whose order is that of their time', () => {
  const ids = [1e12, 1e12 + 1, 2e12].map(uuidV7);
  expect(ids.toSorted()).toEqual(ids);
  // 1e12 milliseconds is e8d4a51000 in hex; padded to twelve digits it fills the first two groups,
  // and the 7 is the version.
  expect(ids[0]).toMatch(/^00e8d4a5-1000-7/);
});

it('takes commands and changes only whole', () => {
  const create = { version: 1, commandId: newCommandId(), id: newResourceId(), parentId: newResourceId() };
  const named = { ...create, kind: 'file', name: 'a' };
  expect(CreateResourceRequest.safeParse(named).success).toBe(true);
  // randomUUID makes version 4 ids, which ResourceId refuses.
  expect(CreateResourceRequest.safeParse({ ...named, id: crypto.randomUUID() }).success).toBe(false);

  const change = {
    kind: 'resource.deleted',
    workspaceId: crypto.randomUUID(),
    resourceId: newResourceId(),
    removed: [],
  };
  expect(WorkspaceChange.safeParse({ ...change, below: [] }).success).toBe(true);
  // `below` is required even when empty, whereas the absent `actor` is optional.
  expect(WorkspaceChange.safeParse(change).success).toBe(false);
  expect(WorkspaceChange.safeParse({ ...change, below: [], more: 1 }).success).toBe(false);
});
