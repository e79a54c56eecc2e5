import type { PluginRow } from '@corvelane/protocol';

export const pluginTitle = ({ manifest, name }: Pick<PluginRow, 'manifest' | 'name'>): string => manifest?.name ?? name;

/** Whether there is anything to set up: its own settings, its icons in the header, or what it may spend. */
export function hasPluginSettings({ status, error, manifest }: PluginRow): boolean {
  if (status?.code !== 'enabled' || error !== undefined) return false;
  const { settings = [], header = [], views = [] } = manifest?.contributes ?? {};
  return (
    settings.length + header.length > 0 ||
    views.some(({ place }) => place === 'pane') ||
    manifest?.permissions?.ai === true
  );
}
