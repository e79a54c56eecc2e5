import { record, z } from '../../util/schema.ts';

export const Skill = record({
  /** Also the name of its folder. */
  key: z.string(),
  name: z.string(),
  description: z.string(),
  /** Its main page. */
  path: z.string(),
  /** Every file of its folder. */
  files: z.array(z.string()),
  /** Present when a plugin ships it. */
  pluginId: z.string().optional(),
});
export type Skill = z.infer<typeof Skill>;

/** A skill found in the public directory. */
export const SkillSearchResult = record({
  /** The repository, "@" and the key. */
  source: z.string(),
  key: z.string(),
  /** Owner, "/" and name. */
  repository: z.string(),
  installs: z.number(),
});
export type SkillSearchResult = z.infer<typeof SkillSearchResult>;
