import type { EngineClient } from '@corvelane/protocol';

export const themes = (client: EngineClient) => ({
  listThemes: async () => (await client['themes.list']({})).themes,
  themeCss: async (name: string) => (await client['themes.css']({ name })).theme,
});
