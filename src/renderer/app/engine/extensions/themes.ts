import type { EngineClient } from '@corvelane/protocol';

export const themes = (client: EngineClient) => ({
  listThemes: async () => (await client['themes.list']({})).themes,
  themeCss: async (name: string) => (await client['themes.css']({ name })).theme,
  deleteTheme: async (name: string): Promise<void> => {
    await client['themes.remove']({ name });
  },
  previewThemeImport: (source: string) => client['theme.importPreview']({ source }),
  importThemes: async (id: string, names: string[]) => (await client['theme.import']({ id, names })).count,
});
