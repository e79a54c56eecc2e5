/*
 * Runs the path schemas, page records, tree, highlight and checkpoint helpers on small literals
 * and compares what comes back. Where a refusal is compared through firstIssueSentence, both the
 * wording and the issue that comes first are held fixed. The tests share no changing state, so
 * their order does not matter.
 */
import { expect, test } from 'vitest';
import { firstIssueSentence } from '../../util/problem.ts';
import { Checkpoint, laterShape, ProposalShape, shapeOf, statusRises } from './checkpoints.ts';
import { highlightColorEmoji, leadingHighlightColor } from './highlights.ts';
import { OpenedPagesFileV1, PageFrontmatter } from './pages.ts';
import { ArtifactPath, DocumentPath, FilePath, PagePath } from '../paths/path-records.ts';
import { TreeNode } from '../paths/tree.ts';

const OUTSIDE = 'path must be workspace-relative POSIX without traversal';

// "team:../x.md" passes as a whole, because its first segment is "team:..", and fails only when
// the scheme is cut off. "../Plan.MD" breaks two rules, and the place must be reported before the
// extension.
test.each([
  [FilePath, 'a/../b', OUTSIDE],
  [FilePath, '/a.md', OUTSIDE],
  [FilePath, 'a\\b.md', OUTSIDE],
  [FilePath, 'team:../x.md', OUTSIDE],
  [FilePath, 'user:/x.md', OUTSIDE],
  [FilePath, 'a..b.md', undefined],
  [FilePath, 'team:Agents/x.md', undefined],
  [FilePath, 'Notes/Plan.MD', undefined],
  [PagePath, 'Notes/Plan.MD', 'page path must be a markdown page (exactly .md, lowercase)'],
  [PagePath, '../Plan.MD', OUTSIDE],
  [PagePath, 'Map.excalidraw', 'page path must be a markdown page (exactly .md, lowercase)'],
  [DocumentPath, 'Map.excalidraw', undefined],
  [ArtifactPath, 'Apps/Board.HTM', undefined],
  [ArtifactPath, 'Apps/Board.txt', 'artifact path must end in .html'],
  [ArtifactPath, '../Board.txt', 'artifact path must be workspace-relative POSIX without traversal'],
])('%# %s: %s', (schema, path, problem) => {
  expect(firstIssueSentence(schema, path)).toBe(problem);
});

test('an empty path is refused as too short, before anything else', () => {
  // The empty text also lacks ".md", so this holds the order of the checks and not just the
  // refusal.
  expect(PagePath.safeParse('').error?.issues[0]?.code).toBe('too_small');
});

test('frontmatter keeps what a person added, the opened pages refuse it', () => {
  expect(PageFrontmatter.parse({ mood: 'calm' })).toEqual({ mood: 'calm' });
  // A file without the map of opened pages still parses, and the default fills in an empty one.
  expect(OpenedPagesFileV1.parse({ v: 1 })).toEqual({ v: 1, opened: {} });
  expect(OpenedPagesFileV1.safeParse({ v: 2 }).success).toBe(false);
  expect(OpenedPagesFileV1.safeParse({ v: 1, mood: 'calm' }).success).toBe(false);
});

test('a tree is checked at every depth', () => {
  const leaf = { name: 'b.png', path: 'a/b.png', kind: 'file', fileType: 'image' };
  const tree = { name: 'a', path: 'a', kind: 'directory', children: [leaf] };
  expect(TreeNode.parse(tree)).toEqual(tree);
  // Only the child is broken, so the sentence must lead to it through its index in the array.
  expect(firstIssueSentence(TreeNode, { ...tree, children: [{ ...leaf, path: 1 }] })).toBe(
    'children.0.path must be a string',
  );
});

test('a highlight names its colour', () => {
  expect(leadingHighlightColor(`${highlightColorEmoji('blue')}note`)).toEqual({ name: 'blue', length: 2 });
  expect(leadingHighlightColor('note')).toBeUndefined();
  // A name without an emoji gives the empty text, not undefined.
  expect(highlightColorEmoji('pink')).toBe('');
});

// An equal status does not rise, and a decision is not always final: rejected can still become
// applied.
test.each([
  ['applied', 'withdrawn', false],
  ['rejected', 'applied', true],
  ['pending', 'pending', false],
] as const)('from %s to %s a status rises: %s', (present, next, rises) => {
  expect(statusRises(present, next)).toBe(rises);
});

test('a newer version of a proposal replaces its shape and nothing else', () => {
  const held = Checkpoint.parse({
    id: 'c1',
    pagePath: 'a.md',
    actor: { kind: 'agent', id: 'agt_1' },
    status: 'pending',
    startedAt: '2026-01-01T10:00:00.000Z',
    endedAt: '2026-01-01T10:00:00.000Z',
    before: '',
    after: 'one',
    edit: 'AAA=',
    note: 'kept',
  });
  // The literal above names no intent, so the parse supplied this one.
  expect(held.intent).toBe('write');
  const shape = shapeOf(held);
  expect(ProposalShape.parse(shape)).toEqual({ before: '', after: 'one', endedAt: held.endedAt, edit: 'AAA=' });
  // The shape is strict: a status sent along with it is refused, not dropped.
  expect(ProposalShape.safeParse({ ...shape, status: 'applied' }).success).toBe(false);
  // The question is whether the first shape is later than the second. At equal endedAt, the one
  // that has an edit counts as later than the one without.
  expect(laterShape(shape, { ...shape, edit: undefined })).toBe(true);
  expect(laterShape(shape, shape)).toBe(false);
  // Here the first shape ended one second before the other, so it must not replace it.
  expect(laterShape(shape, { ...shape, endedAt: '2026-01-01T10:00:01.000Z' })).toBe(false);
});
