/*
 * Maps the sandbox path of each skill file to a function that fetches it, so the files can be
 * listed without reading them.
 */
import type { EngineClient } from '@corvelane/protocol';
import { filesInBundle } from '../bundle.ts';
import type { LoadedSkill } from '../loaded-skill.ts';
import { sandboxPathOf } from './places.ts';

type SkillFiles = ReadonlyMap<string, () => Promise<Uint8Array>>;

/** How to read each file of the skills, by its place in the sandbox. */
export const skillFiles = (
  engine: Pick<EngineClient, 'file.read' | 'plugin.fileRead'>,
  skills: readonly LoadedSkill[],
): SkillFiles =>
  new Map(
    skills.flatMap((skill) =>
      filesInBundle(skill).map(({ path, inside }) => {
        const { key, pluginId } = skill;
        // Nothing is kept, so each call asks the engine again. The presence of a pluginId decides
        // which of the two calls is used.
        const read = async (): Promise<Uint8Array> => {
          const file =
            pluginId === undefined ? engine['file.read']({ path }) : engine['plugin.fileRead']({ pluginId, path });
          return (await file).bytes;
        };
        return [`${sandboxPathOf(key)}/${inside}`, read] as const;
      }),
    ),
  );
