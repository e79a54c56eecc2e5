import type { EngineService } from '../../app/engine/engine-service.ts';

export const themeChanges = ({ client }: EngineService) => ({
  deleteTheme: async (name: string): Promise<void> => {
    await client['themes.remove']({ name });
  },
  previewThemeImport: (source: string) => client['theme.importPreview']({ source }),
  importThemes: async (id: string, names: string[]) => (await client['theme.import']({ id, names })).count,
});
