import type { SkillBundle } from '@corvelane/agents/skills/bundle';
import type { PluginSandbox } from '@corvelane/agents/skills/skill-mount';
import type { Service } from '../../workspace/workspace.ts';
import type { PluginConnectors } from '../connectors/connector-services.ts';

export interface Plugins {
  /** The skills that enabled plugins ship, sorted by key. */
  skillBundles(): Promise<SkillBundle[]>;
  readonly sandbox: PluginSandbox | null;
  readonly connectors: PluginConnectors | null;
}

/** This build runs no plugins. */
export const plugins: Service<Plugins> = {
  start: () => ({ skillBundles: () => Promise.resolve([]), sandbox: null, connectors: null }),
  handlers: () => ({
    'plugins.editorContributes': () => ({ plugins: [], broken: [] }),
    'plugins.requestEditorLease': () => ({ page: null }),
  }),
};
