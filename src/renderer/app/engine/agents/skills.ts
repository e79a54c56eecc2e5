import { signal } from '@angular/core';
import type { EngineClient, Skill } from '@corvelane/protocol';
import type { Params } from '../contract.ts';
import { bytesOf } from '../uploads.ts';

export function skills(client: EngineClient) {
  const listed = signal<Skill[]>([]);
  const refreshSkills = async (): Promise<void> => listed.set((await client['skill.list']({})).skills);
  return {
    skills: listed.asReadonly(),
    refreshSkills,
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
