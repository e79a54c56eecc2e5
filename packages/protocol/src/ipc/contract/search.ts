import { BacklinkHit, SearchHit } from '../../model/pages/pages.ts';
import { DocumentPath } from '../../model/paths/path-records.ts';
import { GraphData } from '../../model/paths/tree.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Nothing, Texts } from './fields.ts';

export const searchMethods = {
  'tag.list': method(Nothing, record({ tags: z.array(record({ tag: z.string(), count: z.number() })) })),
  'tag.pages': method(record({ tag: z.string() }), record({ pages: Texts })),
  'graph.data': method(Nothing, GraphData),
  'search.query': method(
    record({
      query: z.string(),
      limit: z.int().min(1).max(100).default(20),
      /** Absent: everywhere. An empty list: nowhere. */
      folders: Texts.optional(),
    }),
    record({ hits: z.array(SearchHit) }),
  ),
  /** Reads every page again for the search by meaning. */
  'search.reindex': method(Nothing, record({ indexed: z.number() })),
  /** How far the search by meaning has come. */
  'search.status': method(
    Nothing,
    record({ available: z.boolean(), indexed: z.number(), total: z.number(), indexing: z.boolean() }),
  ),
  'backlinks.of': method(record({ path: DocumentPath }), record({ backlinks: z.array(BacklinkHit) })),
};
