/*
 * Runs whole agent turns in a workplace opened with the standard parts, with scripted replies in
 * place of a real model. The tools called by those replies do real work, and each answer reaches
 * the next model request as its last text, which is where the tests read it. Changes by a trusted
 * agent land at once, while those of others wait as pending checkpoints that a test lists and
 * applies through the client. `place` is opened before each test and closed after it, so files,
 * threads and requests do not carry over.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { Persona } from '@corvelane/protocol/model/agents/personas';
import { emptyCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ToolCall } from '../../../../e2e/stand-ins/model-wire.ts';
import { actionsIn } from '../actions/derive.ts';
import { waitingCalls } from '../runtime/calls/waiting-calls.ts';
import { standardParts } from '../runtime/standard-parts.ts';
import { openWorkplace, type Workplace } from '../runtime/test/workplace.ts';

let place: Workplace;
beforeEach(async () => {
  place = await openWorkplace({ parts: standardParts });
  // The tests that edit this page search for its words, so changing a word here breaks their
  // `old_text` and the contents they expect.
  await put('Notes/Plan.md', 'Paint the shed red.\n');
});
afterEach(() => place.close());

const ada = { kind: 'user' as const, id: 'ada' };
const put = (path: string, markdown: string) => place.client['page.write']({ path, markdown, actor: ada });
/**
 * Reads the file itself and not through the engine, so a change that is only proposed does not
 * show here.
 */
const onDisk = (path: string) => readFile(join(place.root, 'Data', path), 'utf8');
const pending = async () => (await place.client['checkpoint.list']({ status: 'pending' })).checkpoints;

/**
 * Is not reset between tests, so no two calls made through `call` share an id.
 */
let calls = 0;
const call = (name: string, input: object): ToolCall => ({ name, input, id: `call_${++calls}` });
/** Lets the model make one call in each step, and answers what it was told each time. */
async function steps(made: readonly ToolCall[], ...say: Parameters<Workplace['say']>) {
  // The model may have been asked earlier in the same test, so only requests after this count
  // belong to these steps.
  const before = place.models.asked.length;
  // One reply is queued for each call, and then a text that ends the turn. Two calls make three
  // replies.
  place.models.reply(...made.map((one) => ({ calls: [one] })), { text: 'Done.' });
  const { run } = await place.say(...say);
  // The first new request carries what the person said, so it is skipped. With nothing asked
  // before and two calls, requests 0, 1 and 2 are made and `told` takes 1 and 2, so `told[i]`
  // answers `made[i]`. If a call waits for the person, the turn stops there and `told` is shorter.
  const told = place.models.asked.slice(before + 1).map(({ lastText }) => lastText);
  return { run, told };
}

test('a trusted agent reads, searches, writes, edits, moves, draws and remembers', async () => {
  // The order matters: the edit comes before the move, the new page links to the plan before the
  // plan moves, and both the canvas and the memory are written before they are read.
  const { run, told } = await steps(
    [
      call('search_workspace', { query: 'shed' }),
      call('read_file', { path: 'Notes/Plan.md' }),
      call('edit_file', { path: 'Notes/Plan.md', old_text: 'red', new_text: 'blue' }),
      call('write_file', { path: 'Notes/Paint.md', content: 'Two litres. See [[Plan]].\n' }),
      call('move', { from: 'Notes/Plan.md', to: 'Archive/Old plan.md' }),
      call('edit_canvas', {
        path: 'Notes/Shed.excalidraw',
        ops: [{ op: 'add', element: { id: 'door', type: 'rectangle', x: 1, y: 2, width: 30, height: 60 } }],
      }),
      call('read_canvas', { path: 'Notes/Shed.excalidraw' }),
      call('write_memory', { name: 'Colour', description: 'Of the shed', type: 'project', note: 'Blue.' }),
      call('read_memory', { name: ' colour ' }),
    ],
    'Look after the shed',
    { persona: { trusted: true } },
  );
  expect(run.status).toBe('succeeded');
  expect(told[0]).toContain('- Notes/Plan.md (Plan)');
  expect(told[1]).toBe('Paint the shed red.\n');
  expect(told[2]).toMatch(/^Edited Notes\/Plan\.md \(checkpoint .+\)\. It took effect at once\.$/);
  // The one link is the `[[Plan]]` in Notes/Paint.md, which the call before the move wrote.
  expect(told[4]).toBe('Moved Notes/Plan.md → Archive/Old plan.md (1 links repaired). It took effect at once.');
  // There is no `page` field, because a single element fits on the first page.
  expect(JSON.parse(told[6]!)).toEqual({
    elements: [{ id: 'door', type: 'rectangle', x: 1, y: 2, width: 30, height: 60 }],
    totalElements: 1,
  });
  // The memory was asked for as " colour ", so neither case nor outer spaces matter to the lookup.
  expect(told[8]).toBe('# Colour\n\nBlue.');
  expect(await onDisk('Archive/Old plan.md')).toBe('Paint the shed blue.\n');
  expect(await onDisk('Notes/Paint.md')).toBe('Two litres. See [[Old plan]].\n');
  expect(run.touchedPages).toContain('Notes/Shed.excalidraw');
  // Sources are folders, and a folder is named once however many calls read from it.
  expect(run.sources).toEqual(['Notes']);
  // The edit did make a checkpoint, as `told[2]` shows, but a trusted agent leaves none waiting.
  expect(await pending()).toEqual([]);
});

test('an agent that is not trusted changes nothing but its memory until the person applies it', async () => {
  await mkdir(join(place.root, 'Data/Art'), { recursive: true });
  // Written straight to disk, so the two canvas edits below start from a canvas that already
  // exists and not from a proposed one.
  await writeFile(join(place.root, 'Data/Art/Map.excalidraw'), serializeCanvas(emptyCanvas()));
  await put('Notes/Old.md', 'Old\n');
  const add = (id: string) => ({ op: 'add', element: { id, type: 'ellipse', x: 0, y: 0, width: 9, height: 9 } });
  // The second edit looks for "blue", which exists only in the draft of the first, so it works
  // only if edits build on drafts.
  const { told } = await steps(
    [
      call('edit_file', { path: 'Notes/Plan.md', old_text: 'red', new_text: 'blue' }),
      call('edit_file', { path: 'Notes/Plan.md', old_text: 'blue', new_text: 'green' }),
      call('read_file', { path: 'Notes/Plan.md' }),
      call('write_file', { path: 'New.md', content: 'One' }),
      call('write_file', { path: 'New.md', content: ', two', append: true }),
      call('delete_file', { path: 'Notes/Old.md' }),
      call('move', { from: 'Notes', to: 'Elsewhere' }),
      call('create_folder', { path: 'Fresh' }),
      call('edit_canvas', { path: 'Art/Map.excalidraw', ops: [add('a')] }),
      call('edit_canvas', { path: 'Art/Map.excalidraw', ops: [add('b')] }),
      call('copy_lines', { from: 'Notes/Plan.md', to: 'Copy.md' }),
      call('write_memory', { name: 'Colour', description: 'Of the shed', type: 'project', note: 'Green.' }),
    ],
    'Look after the shed',
  );
  const [, , read, , appended] = told;
  // Reading shows the agent its own draft, red to blue to green, while the file on disk still says
  // red.
  expect(read).toBe('Paint the shed green.\n');
  // "One" has 3 characters and ", two" has 5, so appending to a proposed file gives 8.
  expect(appended).toContain('The file now holds 8 characters.');
  // Of the twelve calls, only the reading and the memory are not proposals.
  expect(told.filter((text) => text.includes('Nothing has changed yet'))).toHaveLength(10);
  expect(await onDisk('Notes/Plan.md')).toBe('Paint the shed red.\n');
  const { tree } = await place.client['workspace.tree']({});
  // Neither the proposed folder nor the new files exist yet, and Notes has not moved.
  expect(tree.map(({ path }) => path)).toEqual(['Art', 'Notes']);

  const proposals = await pending();
  // Ten proposals leave seven checkpoints, because the second change to Plan.md, New.md and
  // Map.excalidraw joins the one already pending for that path. The list is sorted, so the test
  // does not depend on the order they come in.
  expect(proposals.map(({ intent, pagePath }) => `${intent} ${pagePath}`).toSorted()).toEqual([
    'create_folder Fresh',
    'delete Notes/Old.md',
    'move Notes',
    'write Art/Map.excalidraw',
    'write Copy.md',
    'write New.md',
    'write Notes/Plan.md',
  ]);
  for (const { id, pagePath } of proposals) {
    // The move of Notes is left pending, since applying it would take Plan.md away from the path
    // that is read next.
    if (/Plan|New|Map/.test(pagePath)) await place.client['checkpoint.apply']({ id });
  }
  expect(await onDisk('Notes/Plan.md')).toBe('Paint the shed green.\n');
  expect(await onDisk('New.md')).toBe('One, two');
  // Both ellipses arrive with one checkpoint, which shows that the second edit kept the first.
  expect(JSON.parse(await onDisk('Art/Map.excalidraw')).elements).toHaveLength(2);
  expect((await place.client['memory.list']({ agentId: 'agt_scout' })).memories).toHaveLength(1);
});

test('changes of one step build on each other', async () => {
  const edit = (old_text: string, new_text: string) => call('edit_file', { path: 'Notes/Plan.md', old_text, new_text });
  // All three calls stand in one reply, unlike in `steps`. The third looks for "Wash", which the
  // first put there, so they must run in order and each must see the result of the one before.
  place.models.reply(
    { calls: [edit('Paint', 'Wash'), edit('red', 'clean'), edit('Wash', 'Scrub')] },
    { text: 'Done.' },
  );
  await place.say('Clean', { persona: { trusted: true } });
  expect(await onDisk('Notes/Plan.md')).toBe('Scrub the shed clean.\n');
});

test('a page of this computer is read each time that the person says yes', async () => {
  // Collects the paths that reach the server, which shows whether and how often the page was
  // really fetched.
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url!);
    response.setHeader('content-type', 'text/html; charset=utf-8');
    response.end('<nav>Menu</nav><h1>Paint</h1><p>Red is <b>out</b>.</p><script>alert(1)</script>');
  });
  // Port 0 lets the system pick a free port, so the address can be read only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  try {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/paint`;
    const approved: string[] = [];
    // The callback adds to the same array that the turn is given, so a host that was approved for
    // good would show up in `approved`.
    const web = { approvedDomains: approved, onApproveDomain: async (host: string) => void approved.push(host) };
    const { run } = await steps([call('read_url', { url })], 'Read it', web);
    // The call waits for the person, and nothing is fetched before the answer.
    expect(asked).toEqual([]);
    const [question] = waitingCalls(await place.store.readMessages(run.threadId));
    // The text is empty because this turn only brings the decision, and the waiting call runs in
    // it.
    await place.say('', {
      threadId: run.threadId,
      approvalDecisions: [{ id: question!.id, toolCallId: question!.toolCallId, approved: true, answer: 'Yes' }],
      ...web,
    });
    // Saying yes to one call does not approve the host for later ones.
    expect(approved).toEqual([]);
    // The menu and the script are dropped, and the heading and the bold word become Markdown.
    expect(place.models.asked.at(-1)!.lastText).toBe(`Fetched ${url}\n\n# Paint\n\nRed is **out**.`);
    // Even the wildcard does not cover an address of this computer, so the second call waits again
    // and the server still has one request.
    await steps([call('read_url', { url })], 'Again', { threadId: run.threadId, ...web, approvedDomains: ['*'] });
    expect(waitingCalls(await place.store.readMessages(run.threadId))).toHaveLength(1);
    expect(asked).toEqual(['/paint']);
  } finally {
    // Ends connections that are still held open, so that the server can finish closing.
    server.closeAllConnections();
    server.close();
  }
});

test('an agent asks the person, and hears the answer', async () => {
  const ask = call('ask_user', { question: 'Which colour?', options: ['Red', 'Blue'] });
  const { run } = await steps([ask], 'Paint it');
  const [question] = waitingCalls(await place.store.readMessages(run.threadId));
  expect(question!.toolName).toBe('ask_user');
  const answer = { id: question!.id, toolCallId: question!.toolCallId, approved: true, answer: 'Blue' };
  // The decision names the waiting call by both ids, and its `answer` comes back to the model word
  // for word as the result of that call.
  await place.say('', { threadId: run.threadId, approvalDecisions: [answer] });
  expect(place.models.asked.at(-1)!.lastText).toBe('Blue');
});

test('an agent proposes to hand work on, and a trusted one hears at once that it cannot', async () => {
  const writer = Persona.parse({ id: 'agt_w', name: 'Writer', instructions: '', path: 'team:Agents/Writer.md' });
  // Fails with a text of its own, so the test can tell whether `dispatch` was really called.
  const dispatch = () => Promise.reject(new Error('There are no tasks yet.'));
  const work = { agent: 'agt_w', title: 'Poem', prompt: 'Write a poem' };
  const collaborators = [writer.id];
  const hand = (persona: Partial<Persona>) =>
    steps([call('create_task', work)], 'Delegate', { persona, personas: [writer], dispatch });
  const { run } = await hand({ collaborators });
  const { pending: proposed } = actionsIn(await place.store.readMessages(run.threadId));
  // Without trust the call stays a pending action in the thread, and `dispatch` is not reached.
  expect(proposed).toMatchObject([{ action: { ...work, type: 'CREATE_TASK' } }]);
  const { told } = await hand({ collaborators, trusted: true });
  // With trust `dispatch` runs within the turn, and its error becomes the answer to the call.
  expect(told).toEqual([expect.stringContaining('There are no tasks yet.')]);
});

test('a sub-agent reads for its parent, and holds nothing that changes, asks or hands on', async () => {
  // Parent and sub-agent ask the same scripted model, so `to` says which request a reply is for.
  // The last pattern matches the page text that `read_file` gives back to the sub-agent.
  place.models.reply(
    { to: /^Divide/, calls: [call('create_subagent', { title: 'Look', prompt: 'Look at the plan' })] },
    { to: /^Look at the plan$/, calls: [call('read_file', { path: 'Notes/Plan.md' })] },
    { to: /^Paint the shed/, text: 'It is about paint.' },
  );
  const { run } = await place.say('Divide the work');
  expect(place.models.asked.at(-1)!.lastText).toBe('It is about paint.');
  // What the sub-agent read counts as a source of the parent's run.
  expect(run.sources).toEqual(['Notes']);
  // The provider's own search goes without a name.
  expect(place.models.asked[1]!.tools.filter(Boolean)).toEqual([
    'read_file',
    'read_canvas',
    'search_workspace',
    'list_files',
    'list_tags',
    'read_history',
    'read_memory',
    'read_url',
  ]);
});

test('a project is defined and ticked off, and its threads write into its folder alone', async () => {
  await put(
    'Projects/Shed/Shed.md',
    '---\nproject:\n  id: prj_1\n  threadId: t\n  createdAt: "2026-01-01"\n---\n\nA shed\n',
  );
  const project = { id: 'prj_1', folder: 'Projects/Shed', trusted: false, context: 'The shed.' };
  const coordinator = { ...project, role: 'coordinator' as const };
  // The three turns depend on each other: the first defines the items, the second writes the
  // report, and the third needs both to tick one off.
  const first = await steps(
    [
      call('define_done', { add: ['It is\n- [x] painted', 'It stands'] }),
      call('write_file', { path: 'Projects/Shed/Report.md', content: 'x' }),
    ],
    'Begin',
    { project: coordinator },
  );
  // The line break is folded into a space, so an item cannot bring in a ticked line of its own. On
  // disk it stands unticked, with its "[x]" as plain text.
  expect(first.told[0]).toBe('Added "It is - [x] painted", "It stands".');
  expect(first.told[1]).toContain('as the coordinator you write only under Notes/');

  const second = await steps(
    [
      call('write_file', { path: 'Projects/Shed/Report.md', content: 'It stands.' }),
      call('write_file', { path: 'Projects/Shed/Definition of done.md', content: '- [x] All' }),
      call('write_file', { path: 'Elsewhere.md', content: 'x' }),
    ],
    'Build',
    { project: { ...project, role: 'thread' } },
  );
  // A thread writes at once inside the project folder even though the project is not trusted. The
  // definition of done is refused, and a path outside the folder becomes a proposal.
  expect(second.told[0]).toContain('It took effect at once.');
  expect(second.told[1]).toContain('belongs to a project');
  expect(second.told[2]).toContain('Nothing has changed yet');

  // The item matches "It stands" whatever its case, and the paths are taken from the project
  // folder.
  const tick = (paths: string[]) => ({
    item: 'it STANDS',
    status: 'done',
    evidence: { text: 'See for yourself.', paths },
  });
  const review = await steps(
    [call('mark_done', tick(['Photo.png'])), call('mark_done', tick(['Report.md']))],
    'Judge',
    {
      project: { ...project, role: 'review' },
    },
  );
  // Evidence that does not exist ticks nothing. Report.md exists because the thread wrote it in
  // the turn before.
  expect(review.told).toEqual([
    'Not ticked: Projects/Shed/Photo.png does not exist in the project folder.',
    'Ticked "It stands". 1 item still open.',
  ]);
  expect(await onDisk('Projects/Shed/Definition of done.md')).toBe(
    '- [ ] It is - [x] painted\n- [x] It stands\n      Shown by the review: See for yourself. ([[Projects/Shed/Report]])\n',
  );
});
