// How an agent finds its way in the workspace without opening files at random.
import { isUnderFolder, parentPathOf, withoutTrailingSlash, z, type Checkpoint } from '@corvelane/protocol';
import { tool, type ToolSet } from 'ai';
import { nodesIn } from '../workspace-tree.ts';
import type { ToolContext } from './context.ts';
import { effectiveFolders, inScopeFolder, readable, scopedTags } from './reach/access.ts';
import { readRefusal } from './reach/refusals.ts';
import { READ_PAGE_CHARS } from './texts/first-page.ts';
import { unseenNotesInFolder, withNotes } from './texts/folder-notes.ts';

const HITS = 15;
const HISTORY_PAGE_ENTRIES = 15;

/**
 * Each tool keeps to what the turn may read in its own way: the search sends its folders to the
 * engine, the file list filters entries, the tags are counted again, and the history is refused
 * before it is fetched.
 */
export const knowledgeTools = (context: ToolContext): ToolSet => ({
  search_workspace: tool({
    description:
      'Search the knowledge base by meaning and by keyword. Returns page paths with snippets. Start here when you do ' +
      'not know which page holds something.',
    inputSchema: z.object({
      query: z.string().min(1).describe('what you are looking for, in words'),
      limit: z.int().min(1).max(50).optional(),
    }),
    execute: ({ query, limit = HITS }) => search(context, query, limit),
  }),
  list_files: tool({
    description:
      'List files and folders, optionally under one path prefix. Use it to learn the structure before you write ' +
      'somewhere new.',
    inputSchema: z.object({
      prefix: z.string().optional().describe('limit to this folder, e.g. "Projects"'),
    }),
    execute: ({ prefix = '' }) => listFiles(context, prefix),
  }),
  list_tags: tool({
    description:
      'List every tag with how many pages carry it. Read it before you tag a page, and reuse an existing tag rather ' +
      'than mint a near-duplicate: only this list shows the whole vocabulary.',
    inputSchema: z.object({}),
    execute: () => listTags(context),
  }),
  read_history: tool({
    description:
      'The changes to one page, newest first: who, when, and whether each is applied or still waits for review. A long ' +
      'history comes a page of entries at a time, and the page says where to continue.',
    inputSchema: z.object({
      path: z.string().min(1),
      start_entry: z.int().min(1).optional().describe('first entry to return, 1-based, counting from the newest'),
    }),
    execute: async ({ path, start_entry = 1 }) =>
      (await readRefusal(context, path)) ?? readHistory(context, path, start_entry),
  }),
});

async function search(context: ToolContext, query: string, limit: number): Promise<string> {
  const folders = effectiveFolders(context);
  // Without a limit the folders field is left out altogether. An empty collection is truthy, so it
  // is sent as an empty list and not mistaken for no limit.
  const { hits } = await context.engine['search.query']({ query, limit, ...(folders && { folders: [...folders] }) });
  // Each hit counts as a source, since its snippet already shows some of the page.
  for (const { path } of hits) context.sources.add(parentPathOf(path));
  return hits.map(({ path, title, snippet }) => `- ${path} (${title})\n  ${snippet}`).join('\n') || 'No results.';
}

async function listFiles(context: ToolContext, prefix: string): Promise<string> {
  const { tree } = await context.engine['workspace.tree']({});
  // "/Projects/" becomes "Projects", and "/" becomes empty, which lists the whole workspace. The
  // prefix as given is kept for the message.
  const folder = prefix.replace(/^\/+|\/+$/g, '');
  // Folders end in exactly one slash from here on; cappedList tells them from files by it.
  const entries = nodesIn(tree)
    .filter(({ path }) => readable(context, path) && (!folder || isUnderFolder(folder, path)))
    .map(({ path, kind }) => (kind === 'directory' ? `${withoutTrailingSlash(path)}/` : path));
  const listing = entries.length > 0 ? cappedList(entries) : nothingUnder(prefix);
  // Notes are added even when the folder turns out empty, as the model may be about to write
  // there. A listing of the whole workspace gets none.
  return folder && readable(context, folder) ? withNotes(listing, await unseenNotesInFolder(context, folder)) : listing;
}

const nothingUnder = (prefix: string): string => (prefix ? `Nothing under ${prefix}.` : '(empty workspace)');

/**
 * The list of a whole large workspace would fill the conversation. What lies highest is shown then, folders first: whoever
 * does not know their names cannot ask for one.
 */
function cappedList(entries: readonly string[]): string {
  // Lower ranks are kept first. "docs/" splits into two parts and gets 4 - 3 = 1, "README.txt"
  // gets 2, "docs/sub/" gets 6 - 3 = 3 and "docs/a.ts" gets 4. So higher levels win, and within a
  // level folders come before files.
  const rank = (entry: string): number => 2 * entry.split('/').length - (entry.endsWith('/') ? 3 : 0);
  let length = 0;
  // The sum counts a line end for each entry and grows even for one that no longer fits. The first
  // entry over the limit therefore shuts out all that rank after it, and no short file slips in
  // past a folder that was dropped.
  const highest = new Set(
    entries.toSorted((a, b) => rank(a) - rank(b)).filter((entry) => (length += entry.length + 1) <= READ_PAGE_CHARS),
  );
  // Going through the entries again restores the order of the tree, which the ranking had broken
  // up.
  const text = entries.filter((entry) => highest.has(entry)).join('\n');
  if (highest.size === entries.length) return text;
  return `${text}\n\n${highest.size} of ${entries.length} entries. Give a folder as prefix to see all that is in it.`;
}

async function listTags(context: ToolContext): Promise<string> {
  const { engine, persona, scopeFolders } = context;
  const { tags } = await engine['tag.list']({});
  // The scope is applied here, so both ways of counting below respect it.
  const pagesOf = async (tag: string): Promise<string[]> => {
    const { pages } = await engine['tag.pages']({ tag });
    return pages.filter((page) => inScopeFolder(context, page));
  };
  // With a scope but no spaces of the persona, the counts are made here; otherwise scopedTags
  // decides. An empty scope counts as a limit too: each tag comes to 0 and the answer is "No tags
  // yet."
  const limited = scopeFolders && persona.spaces.length === 0;
  const seen = limited ? await recounted(tags, pagesOf) : await scopedTags(persona, tags, pagesOf);
  return seen.map(({ tag, count }) => `#${tag} (${count})`).join('\n') || 'No tags yet.';
}

/**
 * Asks for the pages of all tags at once, one call per tag, and keeps the order of the tags. If
 * one call fails, the whole list fails. Tags without a page in scope are dropped, so their names
 * do not show.
 */
async function recounted(tags: readonly { tag: string }[], pagesOf: (tag: string) => Promise<string[]>) {
  const counted = await Promise.all(tags.map(async ({ tag }) => ({ tag, count: (await pagesOf(tag)).length })));
  return counted.filter(({ count }) => count > 0);
}

async function readHistory({ engine }: ToolContext, path: string, first: number): Promise<string> {
  // The whole history is fetched for each page and cut here. Entries count from the newest, so a
  // change made between two calls moves the later ones down by one.
  const { checkpoints } = await engine['checkpoint.list']({ path });
  const total = checkpoints.length;
  if (total === 0) return 'No history for this page yet.';
  if (first > total) return `${path} has ${total} history entries.`;
  // Of 16 entries, start 1 gives min(16, 15) = 15 and points on to 16; start 16 gives min(16, 30)
  // = 16 and ends there.
  const last = Math.min(total, first - 1 + HISTORY_PAGE_ENTRIES);
  const lines = checkpoints
    .slice(first - 1, last)
    .map(historyLine)
    .join('\n');
  // A history that fits on one page comes without the line about entries.
  if (first === 1 && last === total) return lines;
  const onwards = last < total ? ` Continue with start_entry=${last + 1}.` : '';
  return `${lines}\n\nEntries ${first}-${last} of ${total}.${onwards}`;
}

/**
 * Keyed by every intent, so a new one does not compile until it has a note here. A plain write
 * adds nothing to the status.
 */
const NOTES: Readonly<Record<Checkpoint['intent'], (change: Checkpoint) => string>> = {
  write: () => '',
  delete: () => ', deletion',
  move: ({ after }) => `, move → ${after}`,
  create_folder: () => ', new folder',
};

const historyLine = (change: Checkpoint): string =>
  `- ${change.endedAt} ${change.actor.displayName ?? change.actor.id} (${change.status}${NOTES[change.intent](change)})`;
