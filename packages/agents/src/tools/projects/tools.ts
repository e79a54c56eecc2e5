/*
 * Gives an agent the tools that change a project's definition of done: one adds items, the other
 * ticks and unticks them. A coordinator gets both, a reviewer only the second. Each change is a
 * callback to the store's `updateChecklist`, which may run it again on a newer page, so a callback
 * works only from the checklist it is handed. Refusals come back as sentences for the model to act
 * on.
 */
import { z, type DoneEvidence } from '@corvelane/protocol';
import { tool, type Tool, type ToolSet } from 'ai';
import { findItem, itemNotFound, oneLine, quotedList, type Checklist } from './checklist.ts';
import type { ProjectStore } from './store.ts';

/**
 * The role decides which tools are offered, and `tick` also stores it on the item as `by`.
 */
interface ProjectOfTurn {
  readonly store: ProjectStore;
  readonly folder: string;
  readonly role: 'coordinator' | 'review';
}

/** What those who run a project do with its definition of done. */
export const projectTools = (project: ProjectOfTurn): ToolSet => ({
  ...(project.role === 'coordinator' && { define_done: defineDoneTool(project) }),
  mark_done: markDoneTool(project),
});

const filled = z.string().min(1);

const defineDoneTool = ({ store, folder }: ProjectOfTurn): Tool =>
  tool({
    description:
      'Add items to the definition of done: each is what the person will have when the project is finished, in one short ' +
      'sentence that a person can check. The first call writes the checklist, later calls add to it. Only the person ' +
      'removes or rewords an item.',
    inputSchema: z.object({ add: z.array(filled).min(1).describe('the items to add, by their text') }),
    // The schema only rules out the empty string. A text that is empty after `oneLine` is dropped
    // in `addItems`.
    execute: ({ add }) => store.updateChecklist(folder, (checklist) => addItems(checklist, add.map(oneLine))),
  });

function addItems(checklist: Checklist, texts: readonly string[]): string {
  // Both lists start empty inside the callback, so a repeated run does not report an item twice.
  const [added, listed]: [string[], string[]] = [[], []];
  for (const text of texts.filter(Boolean)) {
    const known = findItem(checklist, text) !== undefined;
    (known ? listed : added).push(text);
    // Pushing at once lets `findItem` see it for the next text: the same text twice in one call
    // adds one item and reports the second as already listed.
    if (!known) checklist.items.push({ text, status: 'open', trailing: [] });
  }
  return [
    added.length > 0 && `Added ${quotedList(added)}.`,
    listed.length > 0 && `Already listed: ${quotedList(listed)}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

const markDoneTool = (project: ProjectOfTurn): Tool =>
  tool({
    description:
      'Tick an item of the definition of done, or untick one. Name the item by its text as listed. A tick needs ' +
      'evidence that a person can check: one sentence, and the paths in the project folder that show it.',
    inputSchema: z.object({
      item: filled.describe('the item, by its text as listed'),
      status: z.enum(['done', 'open']),
      evidence: z
        .object({
          text: filled.describe('one sentence a person can check'),
          paths: z.array(z.string()).describe('paths inside the project folder that show it'),
        })
        .optional(),
    }),
    // Evidence sent along with `open` is ignored. For `done` the schema leaves it optional, so
    // `tick` checks it and can answer with a sentence.
    execute: ({ item, status, evidence }) =>
      status === 'open' ? untick(project, item) : tick(project, item, evidence),
  });

const untick = ({ store, folder }: ProjectOfTurn, text: string): Promise<string> =>
  store.updateChecklist(folder, (checklist) => {
    const item = findItem(checklist, text);
    if (!item) return itemNotFound(text, checklist);
    item.status = 'open';
    // Evidence and `by` describe the tick, so they go with it.
    delete item.evidence;
    delete item.by;
    return `Unticked "${item.text}".`;
  });

async function tick(
  { store, folder, role }: ProjectOfTurn,
  text: string,
  evidence: DoneEvidence | undefined,
): Promise<string> {
  const sentence = oneLine(evidence?.text ?? '');
  if (!evidence || !sentence) return 'A tick needs evidence: one sentence and the paths that show it.';
  // In the folder Projects/Alpha, `Notes/Plan.md` becomes `Projects/Alpha/Notes/Plan.md`, while a
  // path already under the folder stays. The item stores these full paths.
  const paths = evidence.paths.map((path) => store.resolveInFolder(folder, path));
  // This runs ahead of `updateChecklist`, so the folder's lock is not held while the tree is read,
  // and a retry does not read it again. An empty list of paths passes.
  const missing = await store.missingFiles(paths);
  if (missing.length > 0) {
    const verb = missing.length === 1 ? 'does' : 'do';
    return `Not ticked: ${missing.join(', ')} ${verb} not exist in the project folder.`;
  }
  return store.updateChecklist(folder, (checklist) => {
    const item = findItem(checklist, text);
    if (!item) return itemNotFound(text, checklist);
    // Ticking a done item again replaces its evidence and `by`.
    Object.assign(item, { status: 'done', evidence: { text: sentence, paths }, by: role });
    // Counted after the assignment, so the item just ticked is no longer among the open ones.
    const open = checklist.items.filter(({ status }) => status === 'open').length;
    const left = open === 0 ? 'Every item is ticked.' : `${open} item${open === 1 ? '' : 's'} still open.`;
    // `isTick` in ticks.ts knows a tick by an answer that starts with "Ticked ". With other words
    // here, `lastTickIn` would miss it; "Not ticked" and "Unticked" rightly do not match.
    return `Ticked "${item.text}". ${left}`;
  });
}
