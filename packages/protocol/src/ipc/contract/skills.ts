import { MemoryList } from '../../model/agents/memory.ts';
import { PagePath } from '../../model/paths/path-records.ts';
import { Skill, SkillSearchResult } from '../../model/agents/skills.ts';
import { TreeNode } from '../../model/paths/tree.ts';
import { DefinitionScope } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Bytes, Filled, Nothing, Texts } from './fields.ts';

export const memoryMethods = {
  'memory.list': method(record({ agentId: z.string() }), MemoryList),
  'memory.forget': method(record({ path: PagePath }), Nothing),
};

const skillText = { name: z.string(), description: z.string(), body: z.string() };

export const skillMethods = {
  'skill.list': method(Nothing, record({ skills: z.array(Skill) })),
  'skill.read': method(
    record({ key: z.string() }),
    record({ skill: Skill, body: z.string(), files: z.array(TreeNode) }),
  ),
  /**
   * The scope says where a new skill goes; one that exists stays where it is, and there only what differs from what the
   * form `began` with is written.
   */
  'skill.save': method(
    record({
      key: z.string(),
      ...skillText,
      scope: DefinitionScope.optional(),
      began: record(skillText).optional(),
    }),
    record({ skill: Skill }),
  ),
  'skill.writeFile': method(record({ key: z.string(), name: Filled, bytes: Bytes }), record({ path: z.string() })),
  'skill.search': method(record({ query: Filled }), record({ results: z.array(SkillSearchResult) })),
  'skill.importPreview': method(
    record({ source: Filled }),
    record({
      /** The source in the form under which the preview is kept. */
      source: z.string(),
      skills: z.array(record({ key: z.string(), name: z.string(), description: z.string(), files: Texts })),
    }),
  ),
  /** One file of a previewed skill; null when it is not text. */
  'skill.importRead': method(
    record({ source: Filled, key: Filled, file: Filled }),
    record({ text: z.string().nullable() }),
  ),
  'skill.import': method(record({ source: Filled, keys: Texts.min(1) }), record({ installed: Texts })),
};
