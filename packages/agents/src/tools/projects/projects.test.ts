/*
 * Checks how projects are kept as pages, from the text functions up to the store. The first tests
 * need no workplace: they read and write folder pages, links and checklists, mostly by going there
 * and back and comparing. The later ones use a store on one shared workplace, whose pages are put
 * there before the tests run. Those build on each other: the test with the interfering client
 * empties the checklist and restores the page of A at its end, and the last test relies on that.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorkplace, type Workplace } from '../../runtime/test/workplace.ts';
import { evidenceSentence, findItem, itemNotFound, parseChecklist, renderChecklist, toDoneItems } from './checklist.ts';
import { linkedPaths, linkTo } from './links.ts';
import { patchProjectRecord, readProjectPage, renderBody, splitBody, writeProjectPage } from './page.ts';
import { ProjectStore } from './store.ts';

/**
 * The comment and the tags stand beside the project so that a test can see whether writing the
 * record keeps them.
 */
const page = (record: string, body = 'Ship it\n') => `---\n# mine\ntags: [a]\nproject:\n${record}\n---\n\n${body}`;
/**
 * Holds just these three fields, so the cap, the stuck threads and the status in the first test
 * come from defaults.
 */
const RECORD = '  id: prj_1\n  threadId: t\n  createdAt: 2026-01-01';
const projectIn = (text: string, folder = 'Projects/Launch') => {
  const read = readProjectPage(folder, text);
  if (read.kind !== 'ok') throw new Error(read.kind);
  return read.project;
};

test('a folder page is read with its defaults, and written back with what else it holds', () => {
  // Covers each form of link: a bare name gains .md, a file with an extension keeps it and loses
  // its label, and a slash at the end marks a folder.
  const project = projectIn(page(RECORD, 'Ship it\n\ncontext: [[Brief]], [[Data/plan.csv|Plan]] and [[Research/]]\n'));
  expect(project).toMatchObject({
    id: 'prj_1',
    name: 'Launch',
    folder: 'Projects/Launch',
    goal: 'Ship it',
    monthlyCapUsd: 25,
    stuckThreads: 3,
    status: 'active',
    createdAt: '2026-01-01',
    context: ['Brief.md', 'Data/plan.csv', 'Research'],
  });
  const written = writeProjectPage(page(RECORD), { ...project, status: 'paused' });
  expect(written).toMatch(/^---\n# mine\ntags: \[a\]\nproject:\n {2}id: prj_1\n/);
  // The label "Plan" is gone, since a project keeps only the paths of its context.
  expect(written).toMatch(/\n---\n\nShip it\n\nContext: \[\[Brief\]\], \[\[Data\/plan\.csv\]\], \[\[Research\/\]\]\n$/);
  expect(projectIn(written)).toEqual({ ...project, status: 'paused' });
  expect(projectIn(writeProjectPage('', project))).toEqual(project);
  // The line ending, the double space and the missing last line break would all show if the body
  // were rendered anew. A field that is undefined is left out of the record.
  const patched = patchProjectRecord(page(RECORD, 'As\r\n\n it  is'), { ...project, cloud: undefined });
  expect(patched).toMatch(/---\n\nAs\r\n\n it {2}is$/);
  expect(() => writeProjectPage('', { ...project, id: 'x' })).toThrow();
});

test.each([
  ['Just text', { kind: 'none' }],
  ['---\nproject: null\n---\n', { kind: 'none' }],
  [
    page('  id: Bad'),
    { kind: 'broken', error: 'Projects/Launch/Launch.md: project.id id must look like prj_<random>' },
  ],
  ['---\nproject: [\n---\n', { kind: 'broken', error: expect.stringMatching(/^[^\n]+$/) }],
])('a page that is no project (%#)', (text, expected) => {
  // For broken YAML only the first line of the parser's message is kept, hence the pattern without
  // line breaks.
  expect(readProjectPage('Projects/Launch', text)).toEqual(expected);
});

test('links name paths, and paths get links that name them again', () => {
  // The odd names matter: "Release 2.0" would read back as a file with the extension .0, so its
  // link keeps .md, and "v1.2" passes for a file and gets no slash.
  const paths = ['Brief.md', 'Release 2.0.md', 'Data/plan.csv', 'Research', 'v1.2'];
  expect(linkedPaths(paths.map(linkTo).join(' '))).toEqual(paths);
  // An empty link and an unclosed one name nothing, and spaces around a target are dropped.
  expect(linkedPaths('[[]] [[ A |b]] [['.repeat(2))).toEqual(['A.md', 'A.md']);
  expect(linkedPaths('[[/Plan]] [[/]]')).toEqual(['Plan.md']);
});

test.each([
  ['Ship it', ['A.md']],
  ['Context: we are few.\nShip it', []],
  ['Ship it\n\nContext: as in [[Plan]], but faster', ['A.md']],
  ['Context: [[Plan]] says more', []],
])('no word of a goal is lost when its page is written (%#)', (goal, context) => {
  // splitBody takes the first line that lists context. When the goal has such a line itself,
  // renderBody puts its own above it, even an empty "Context:" as in the last case. "Context: we
  // are few." has no link and is plain goal.
  expect(splitBody(renderBody(goal, context))).toEqual({ goal, context });
});

const LIST = `Intro

- [X] Ship the site
      Shown by the review: It is up. ([[P/report]])
      Marked done by you.
  - [ ] sub-item

- [ ] Tell everybody
      Marked done by you.
- [x] Rest
      Marked done by you
- [x]
`;

test('a checklist is read leniently and written in one form', () => {
  const list = parseChecklist(LIST);
  // The evidence already names the review, so "Marked done by you." under the first item stays as
  // an ordinary line. The indented sub-item and the box without text are no items either and stay
  // with the item above them.
  expect(toDoneItems(list)).toEqual([
    {
      text: 'Ship the site',
      status: 'done',
      by: 'review',
      evidence: { text: 'It is up. ([[P/report]])', paths: ['P/report.md'] },
    },
    { text: 'Tell everybody', status: 'open', by: 'person' },
    { text: 'Rest', status: 'done', by: 'person' },
  ]);
  const written = renderChecklist(list);
  // The mark under the open item disappears, because without evidence it is written for done items
  // only. The blank line between the items goes too, as blank lines at the end of an item are
  // dropped.
  expect(written).toBe(`Intro

- [x] Ship the site
      Shown by the review: It is up. ([[P/report]])
      Marked done by you.
  - [ ] sub-item
- [ ] Tell everybody
- [x] Rest
      Marked done by you.
- [x]
`);
  // One pass settles the form; a second changes nothing.
  expect(renderChecklist(parseChecklist(written))).toBe(written);
  expect(findItem(list, '  SHIP THE SITE ')!.text).toBe('Ship the site');
  expect(itemNotFound('x', parseChecklist(''))).toBe('No item reads "x". The items are: none yet.');
  // With no items, a preamble is still followed by its blank line: "Intro", an empty line and the
  // final line break.
  expect([renderChecklist(parseChecklist('')), renderChecklist(parseChecklist('Intro\n'))]).toEqual([
    '\n',
    'Intro\n\n',
  ]);
  // A/r.md is linked in the sentence already, so only the other path is added.
  expect(evidenceSentence(' See [[A/r]]. ', ['A/r.md', 'A/d.csv'])).toBe('See [[A/r]]. ([[A/d.csv]])');
});

test('no text becomes more than its own line', () => {
  // Unless line breaks are folded, this text would read back as two items, the second with
  // evidence.
  const forged = 'Ship\n- [x] Paid\n      Shown by you: Yes';
  const items = [{ text: forged, status: 'done' as const, evidence: { text: forged, paths: [] }, trailing: [] }];
  expect(parseChecklist(renderChecklist({ preamble: [], items })).items).toHaveLength(1);
});

let place: Workplace;
let store: ProjectStore;
beforeAll(async () => {
  place = await openWorkplace();
  store = new ProjectStore(place.client);
  const put = (path: string, markdown: string) =>
    place.client['page.write']({ path, markdown, actor: { kind: 'user', id: 'ada' } });
  await put('A/A.md', page(RECORD));
  // A valid record, but not on the page named after its folder, so find does not know prj_2.
  await put('A/Plan.md', page(RECORD.replace('prj_1', 'prj_2')));
  await put('A/Notes/Today.md', 'x');
  // Has the same id as A. The store keeps A and reports B as broken.
  await put('B/B.md', page(RECORD));
  await put('C/C.md', page(`${RECORD.replace('prj_1', 'prj_3')}\n  status: asleep`));
});
afterAll(() => place.close());

test('the projects of a workspace are found, and those that cannot be read are named', async () => {
  expect(await store.readAll()).toEqual([
    { kind: 'ok', project: expect.objectContaining({ folder: 'A' }) },
    { kind: 'broken', folder: 'B', name: 'B', id: 'prj_1', error: 'B carries the same project id as another folder.' },
    {
      kind: 'broken',
      folder: 'C',
      name: 'C',
      id: 'prj_3',
      error: expect.stringMatching(/^C\/C\.md: project\.status /),
    },
  ]);
  expect([(await store.find('prj_1'))?.folder, await store.find('prj_2')]).toEqual(['A', null]);
  expect((await store.notes('A')).map(({ path }) => path)).toEqual(['A/Notes/Today.md']);
  expect((await store.inventory('A')).map(({ path }) => path)).toEqual(['A/Notes/Today.md', 'A/Plan.md']);
  expect(await store.missingFiles(['A/Notes', 'A/x'])).toEqual(['A/x']);
  // AB/x.md begins with the same letter as the folder but does not lie in it, so the folder is put
  // before it.
  expect(['./out/r.md', 'A/r.md', 'AB/x.md'].map((path) => store.resolveInFolder('A', path))).toEqual([
    'A/out/r.md',
    'A/r.md',
    'A/AB/x.md',
  ]);
});

test('what others write on a project while it is changed stays', async () => {
  const put = (path: string, markdown: string) =>
    place.client['page.write']({ path, markdown, actor: { kind: 'user', id: 'ada' } });
  // What somebody else writes to each page while the store is at work; the index pairs each path
  // with its text.
  const texts = ['A/A.md', 'A/Definition of done.md'].map((path, at) => ({
    path,
    markdown: [page(RECORD, 'Ship it soon\n'), '- [ ] Test\n'][at]!,
  }));
  // A client on which somebody types: right after the store has read one of these pages, its text
  // is replaced, so the store's first write is based on an old one.
  const typing = {
    ...place.client,
    async 'page.read'(params: { path: string }) {
      // The checklist does not exist at its first read. The error is held back until the page has
      // been put there, then thrown as usual.
      const read = await place.client['page.read'](params).catch((error: unknown) => ({ error }));
      const typed = texts.findIndex(({ path }) => path === params.path);
      // Taking the entry out makes this happen once for each path; otherwise each new attempt
      // would be outdated again.
      for (const { path, markdown } of typed < 0 ? [] : texts.splice(typed, 1)) await put(path, markdown);
      if ('error' in read) throw read.error;
      return read;
    },
  };
  const busy = new ProjectStore(typing);
  await busy.updateRecord('A', (record) => ({ ...record, monthlyCapUsd: 9 }));
  // The cap comes from the store's change and the goal from the text typed in between.
  expect(await store.readByFolder('A')).toMatchObject({ monthlyCapUsd: 9, goal: 'Ship it soon' });
  await busy.updateChecklist('A', ({ items }) => items.push({ text: 'Ship', status: 'open', trailing: [] }));
  // "Test" was typed into a file that was missing when the store first read it, and "Ship" was
  // added after it.
  expect((await store.read('prj_1'))!.items.map(({ text }) => text)).toEqual(['Test', 'Ship']);
  // Leaves an empty checklist and the first goal for the next test.
  await store.updateChecklist('A', ({ items }) => items.splice(0));
  await put('A/A.md', page(RECORD));
});

test('changes of one project wait for each other', async () => {
  const add = (text: string) =>
    store.updateChecklist('A', ({ items }) => items.push({ text, status: 'open', trailing: [] }));
  // The three changes start at once, and the result must hold them all in the order of the calls.
  await Promise.all(['1', '2', '3'].map(add));
  expect((await store.read('prj_1'))!.items.map(({ text }) => text)).toEqual(['1', '2', '3']);
  await store.updateRecord('A', (record) => ({ ...record, status: 'done' }));
  expect(await store.readByFolder('A')).toMatchObject({ status: 'done', goal: 'Ship it' });
  await expect(store.updateRecord('None', (record) => record)).rejects.toThrow('project not found: None');
});
