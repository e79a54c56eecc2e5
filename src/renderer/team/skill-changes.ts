import type { Params } from '../app/engine/contract.ts';
import type { EngineService } from '../app/engine/engine-service.ts';
import { bytesOf } from '../app/engine/uploads.ts';

/** Reads and writes skills, and takes in those of others. */
export function skillChanges({ client, refreshSkills }: EngineService) {
  return {
    readSkill: (key: string) => client['skill.read']({ key }),
    saveSkill: async (input: Params<'skill.save'>) => (await client['skill.save'](input)).skill,
    writeSkillFile: async (key: string, file: File) =>
      (await client['skill.writeFile']({ key, name: file.name, bytes: await bytesOf(file) })).path,
    searchSkills: async (query: string) => (await client['skill.search']({ query })).results,
    previewSkillImport: (source: string) => client['skill.importPreview']({ source }),
    readSkillImportFile: async (source: string, key: string, file: string) =>
      (await client['skill.importRead']({ source, key, file })).text,
    importSkills: async (source: string, keys: string[]): Promise<string[]> => {
      const { installed } = await client['skill.import']({ source, keys });
      await refreshSkills();
      return installed;
    },
  };
}
