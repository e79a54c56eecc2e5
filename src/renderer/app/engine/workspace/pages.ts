import { signal } from '@angular/core';
import type { EngineClient, UnreadPage } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { oneAtATime, shownInOrder } from '../connection/reads.ts';
import type { Params } from '../contract.ts';
import type { Person } from '../person.ts';

export function pages(client: EngineClient, { actor }: Person, refreshTree: () => Promise<void>) {
  const unread = signal<UnreadPage[]>([]);
  const read = (path: string) => client['page.read']({ path });

  /** Pages that changed since the person last opened them. */
  const refreshUnread = shownInOrder(
    () => client['page.unread']({}),
    (answer) => unread.set(answer.pages),
  );
  const rereadUnread = oneAtATime('Reading which pages are unread', refreshUnread);
  const frontmatterOf = async (path: string) => (await client['page.frontmatter']({ path })).frontmatter;

  return {
    offers: {
      unread: unread.asReadonly(),
      refreshUnread,
      markOpened: async (path: string): Promise<void> => {
        await client['page.markOpened']({ path });
        await refreshUnread();
      },
      writePage: async (path: string, markdown: string): Promise<void> => {
        await client['page.write']({ path, markdown, actor: actor() });
      },
      readPage: async (path: string) => {
        const [{ markdown }, frontmatter] = await Promise.all([read(path), frontmatterOf(path)]);
        return { path, markdown, frontmatter };
      },
      readPageMarkdown: async (path: string) => (await read(path)).markdown,
      metaOf: async (path: string) => {
        const { title, tags, updatedAt } = (await read(path)).meta;
        return { title, tags, updatedAt };
      },
      frontmatterOf,
      patchFrontmatter: (path: string, patch: Params<'page.patchFrontmatter'>['patch']) =>
        client['page.patchFrontmatter']({ path, patch, actor: actor() }),
      frontmatterUnder: async (prefix: string, limit?: number) =>
        (await client['page.frontmatterUnder']({ prefix, limit })).pages,
      duplicatePage: async (path: string): Promise<string> => {
        const copy = await client['page.duplicate']({ path, actor: actor() });
        await refreshTree();
        return copy.path;
      },
    },
    hears: { 'page.changed': rereadUnread, 'checkpoint.created': rereadUnread, 'checkpoint.updated': rereadUnread },
    first: [refreshUnread],
  } satisfies Concern<object>;
}
