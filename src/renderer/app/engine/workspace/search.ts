import type { EngineClient } from '@corvelane/protocol';

export const search = (client: EngineClient) => ({
  search: async (query: string, signal?: AbortSignal) =>
    query.trim() ? (await client['search.query']({ query }, signal)).hits : [],
  searchReindex: async () => (await client['search.reindex']({})).indexed,
  searchStatus: () => client['search.status']({}),
  tagList: async () => (await client['tag.list']({})).tags,
  tagPages: async (tag: string) => (await client['tag.pages']({ tag })).pages,
  graphData: () => client['graph.data']({}),
  backlinksOf: async (path: string) => (await client['backlinks.of']({ path })).backlinks,
});
