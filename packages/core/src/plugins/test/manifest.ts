import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';

/** Asks for nothing and adds nothing, unless told otherwise. */
export const testManifest = (id: string, more: Partial<PluginManifest> = {}): PluginManifest => ({
  id,
  name: id.toUpperCase(),
  version: '1.0.0',
  description: 'Helps',
  author: { name: 'Ada' },
  minAppVersion: '0.0.0',
  corvelaneApi: 1,
  ...more,
});
