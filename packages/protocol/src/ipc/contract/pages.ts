/*
 * Pairs each page call with the schema of its parameters and the schema of its answer; the work
 * itself is done elsewhere. Only writing, renaming and moving take the proposal fields, and those
 * calls answer with a checkpoint id.
 */
import { PageMeta, UnreadPage } from '../../model/pages/pages.ts';
import { PagePath } from '../../model/paths/path-records.ts';
import { Actor } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { MoveResult } from '../shared-fields.ts';
import { basedOn, Nothing, proposal, recorded } from './fields.ts';

const page = record({ path: PagePath });
const pageByActor = record({ path: PagePath, actor: Actor });
/**
 * Values stay unknown so that a null passes the schema, which a patch needs to mark a key for
 * deletion.
 */
const Frontmatter = z.record(z.string(), z.unknown());
/**
 * Shared by page.rename and page.move, so a change here reaches both. A call that leaves out
 * `propose` is parsed as false and so asks for the real move.
 */
const rename = method(record({ from: PagePath, to: PagePath, actor: Actor, ...proposal }), MoveResult.extend(recorded));

export const pageMethods = {
  'page.create': method(pageByActor, PageMeta),
  'page.read': method(page, record({ meta: PageMeta, markdown: z.string() })),
  'page.write': method(
    record({
      path: PagePath,
      markdown: z.string(),
      actor: Actor,
      ...proposal,
      basedOn,
      /** Who drives a plugin that writes. */
      via: z.string().optional(),
    }),
    record(recorded),
  ),
  'page.rename': rename,
  'page.move': rename,
  'page.delete': method(pageByActor, Nothing),
  'page.markOpened': method(page, Nothing),
  'page.unread': method(Nothing, record({ pages: z.array(UnreadPage) })),
  'page.frontmatter': method(page, record({ frontmatter: Frontmatter })),
  /** A null deletes its key; the body stays byte for byte. */
  'page.patchFrontmatter': method(
    record({ path: PagePath, patch: Frontmatter, actor: Actor }),
    record({ frontmatter: Frontmatter }),
  ),
  'page.frontmatterUnder': method(
    record({ prefix: z.string(), limit: z.int().min(1).max(2000).default(500) }),
    record({ pages: z.array(record({ path: z.string(), frontmatter: Frontmatter })) }),
  ),
  'page.duplicate': method(pageByActor, record({ path: z.string() })),
};
