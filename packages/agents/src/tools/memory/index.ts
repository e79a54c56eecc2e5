/*
 * Gives an agent tools to read, write, correct and forget its memories. They look names up among
 * the entries that memoryPlace marks as visible to this turn, and the changing ones answer with a
 * fixed sentence when the place carries a refusal. Writing and correcting both end in rewrite,
 * which reads the page, merges the source folders and writes against the text it read. Reading
 * takes part in this as well: it adds an entry's folders to the sources set in the context, so a
 * later write through the same context records them. A bad name or a text that does not match is
 * answered in words that the model can act on, not thrown.
 */
import { z } from '@corvelane/protocol';
import { MemoryType, type MemoryEntry, type MemoryRefusal } from '@corvelane/protocol/model/agents/memory';
import { retryStale } from '@corvelane/protocol/ipc/retry-stale';
import { parsePage, updatePageFrontmatter } from '@corvelane/storage';
import { tool, type ToolSet } from 'ai';
import { actorFor, type ToolContext } from '../context.ts';
import { applied } from '../reach/review.ts';
import { replaceOnce } from '../texts/replace-once.ts';
import { memoryName, memoryNamed, memoryPlace, newMemoryPage, renderEntry, today } from './entries.ts';

const TYPES =
  'user: who you work with; feedback: how they want you to work; project: ongoing work and its constraints; ' +
  'reference: where something lives';

/**
 * The Record type asks for a sentence for each MemoryRefusal, so a new kind of refusal does not
 * compile until it has its text here.
 */
const REFUSALS: Readonly<Record<MemoryRefusal, string>> = {
  no_personal_folder:
    "Nothing was kept: this agent's memory lives in the person's own folder, and their account has none.",
  personal_folder_read_only:
    "Nothing was kept: this agent's memory lives in the person's own folder, which cannot be written now.",
};

const filled = z.string().min(1);
/**
 * Reads the sources out of frontmatter, which may hold anything; see rewrite.
 */
const Texts = z.array(z.string());

export const memoryReading = (context: ToolContext): ToolSet => ({
  read_memory: tool({
    description:
      'Read one memory in full by its name; without a name, get the list. A description in the list is a pointer, not ' +
      'the memory: read the entry before you rely on it.',
    inputSchema: z.object({ name: z.string().optional().describe('the memory to read; omit for the list') }),
    async execute({ name = '' }) {
      const { visible } = await memoryPlace(context.engine, context);
      if (visible.length === 0) return 'You have no memories yet.';
      // A blank name counts as no name.
      if (!name.trim()) return indexOf(visible);
      const entry = memoryNamed(visible, name);
      if (!entry) return `No memory called "${name}". You remember:\n${indexOf(visible)}`;
      // What the model reads here may flow into what it writes next. With the entry's folders in
      // the shared set, rewrite puts them on the next page too, and access to that page can be
      // judged by them.
      for (const folder of entry.sources ?? []) context.sources.add(folder);
      return `# ${entry.name}\n\n${entry.body}`;
    },
  }),
});

const indexOf = (entries: readonly MemoryEntry[]): string =>
  entries.map(({ name, type, description }) => `- ${name} (${type}): ${description || 'no description'}`).join('\n');

/** They apply at once for every agent: its memory is its own. */
export const memoryChanges = (context: ToolContext): ToolSet => ({
  write_memory: tool({
    description: [
      'Keep one thing worth remembering after this run ends, or replace what you remember under that name.',
      '- One fact per memory: two in one file cannot be forgotten apart.',
      '- Check what you remember first, and rewrite that entry rather than add a second that says the same differently.',
      '- Never record what the workspace already says: pages, task files and your own instructions are readable, and a copy only goes stale.',
      '- Never record what matters only inside this run. Memory is what survives the thread.',
      '- Write absolute dates: a relative one is read months later.',
      '- For feedback and project memories give "**Why:**" and "**How to apply:**". A rule without its reason gets applied where it does not belong.',
      '- Link related memories with wiki links to their names.',
    ].join('\n'),
    inputSchema: z.object({
      name: filled.describe('what this memory is called, e.g. "Who owns the pricing page"'),
      description: filled.describe('one line that decides whether this memory is worth opening later'),
      type: MemoryType.describe(TYPES),
      note: filled.describe('the memory itself, in markdown'),
    }),
    async execute({ name, description, type, note: body }) {
      // The lookup below uses the cleaned name, because pages are kept under it: "Who: pays?"
      // becomes "Who pays" and finds that entry when it is written again.
      const safeName = memoryName(name);
      if (safeName === undefined) return `"${name}" cannot be a memory name. Use plain words.`;
      const place = await memoryPlace(context.engine, context);
      if (place.refusal) return REFUSALS[place.refusal];
      // Only visible entries count as existing. A hidden one of the same name is not rewritten;
      // newMemoryPage checks against the full list and picks another name, such as "salary 2".
      const existing = memoryNamed(place.visible, safeName);
      const { path, name: kept } = existing ?? (await newMemoryPage(context, place, safeName));
      const origin = context.runId && { originRunId: context.runId };
      // A new page exists already at this point, so new and old memories take the same path and
      // both get the merged sources.
      await rewrite(context, path, (markdown, sources) => {
        // The creation date is the one thing carried over from the old frontmatter. Without one,
        // renderEntry puts today.
        const { created } = parsePage(markdown).frontmatter;
        return renderEntry({ description, type, body, created, sources, ...origin });
      });
      return applied(existing ? `Rewrote "${kept}".` : `Remembered "${kept}".`);
    },
  }),

  edit_memory: tool({
    description:
      'Correct part of one memory by replacing an exact piece of its text, which must occur exactly once. Prefer it to ' +
      'a rewrite when only a detail changed.',
    inputSchema: z.object({
      name: filled,
      old_text: filled.describe('the exact text to replace, unique in the memory'),
      new_text: z.string().describe('what replaces it; empty removes the text'),
    }),
    execute: ({ name, old_text, new_text }) =>
      changing(context, name, async ({ name: kept, path }) => {
        // The callback has to return a page text, so a refusal leaves it through this variable.
        let refusal = '';
        await rewrite(context, path, (markdown, sources) => {
          const { body } = parsePage(markdown);
          const edited = replaceOnce(body, old_text, new_text);
          if (edited === 'missing')
            refusal = `That text is not in "${kept}". Read it first. It says:\n\n${body.trim()}`;
          if (edited === 'repeated') {
            refusal = `That text appears more than once in "${kept}". Include more surrounding context so it matches exactly one place.`;
          }
          // Both failures of replaceOnce are strings, while success is an object with the new
          // text. Returning the markdown unchanged makes rewrite skip the write, so a refused edit
          // does not touch the updated date.
          if (typeof edited === 'string') return markdown;
          // Cuts off the body by its length to keep the frontmatter as written. This needs body to
          // be the exact tail of markdown: with 120 characters in all and 20 in the body, the
          // first 100 are kept.
          const above = markdown.slice(0, markdown.length - body.length);
          return updatePageFrontmatter(above + edited.text, {
            updated: today(),
            ...(sources.length > 0 && { sources }),
          });
        });
        return refusal || applied(`Corrected "${kept}".`);
      }),
  }),

  forget_memory: tool({
    description:
      'Forget one memory by its name, when it turned out wrong or went stale. A correction written beside it would ' +
      'reach your next run with equal weight.',
    inputSchema: z.object({ name: filled }),
    execute: ({ name }) =>
      changing(context, name, async (entry) => {
        await context.engine['memory.forget']({ path: entry.path });
        return applied(`Forgot "${entry.name}".`);
      }),
  }),
});

/**
 * The common way into a change of an existing memory: refusal first, then the lookup among visible
 * entries. A hidden memory gets the same answer as one that does not exist, so the answer does not
 * give it away.
 */
async function changing(
  context: ToolContext,
  name: string,
  change: (entry: MemoryEntry) => Promise<string>,
): Promise<string> {
  const { visible, refusal } = await memoryPlace(context.engine, context);
  if (refusal) return REFUSALS[refusal];
  const entry = memoryNamed(visible, name);
  return entry ? change(entry) : `No memory called "${name}".`;
}

/**
 * Changes a memory as it is at this moment: another run of the agent may be at it, and the person. The folders behind it
 * only grow, since what was learned from one may stay in its words.
 */
const rewrite = (
  { engine, persona, runId, sources }: ToolContext,
  path: string,
  change: (markdown: string, sources: string[]) => string,
): Promise<void> =>
  retryStale(async () => {
    // The read belongs inside the retried function, so that each attempt starts from the text as
    // it is then. For the same reason change may run more than once and must work from its
    // arguments alone.
    const { markdown: basedOn } = await engine['page.read']({ path });
    // Missing sources, or ones that are not a list of strings, count as none. The set then drops
    // duplicates: ["Private"] on the page and Notes and Private in the turn give ["Private",
    // "Notes"].
    const before = Texts.safeParse(parsePage(basedOn).frontmatter['sources']).data ?? [];
    const markdown = change(basedOn, [...new Set([...before, ...sources])]);
    if (markdown === basedOn) return;
    // Sending basedOn lets the engine tell whether the page has changed since the read.
    await engine['page.write']({ path, markdown, basedOn, actor: actorFor(persona), ...(runId && { runId }) });
  });
