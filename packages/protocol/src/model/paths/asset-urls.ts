// The addresses under which windows load files; the host says which kind of file is meant.
export const WORKSPACE_ASSET_ORIGIN = 'cvl-asset://workspace';
export const PLUGIN_ASSET_ORIGIN = 'cvl-asset://plugin';
export const THEME_ASSET_ORIGIN = 'cvl-asset://theme';
export const TEMPLATE_IMAGE_ORIGIN = 'cvl-asset://template-image';

/** Encodes each segment by itself, so that slashes stay slashes. */
export const encodeAssetPath = (path: string): string => path.split('/').map(encodeURIComponent).join('/');

export const cvlAssetUrl = (workspacePath: string): string =>
  `${WORKSPACE_ASSET_ORIGIN}/${encodeAssetPath(workspacePath)}`;
export const cvlPluginAssetUrl = (pluginId: string, relativePath: string): string =>
  `${PLUGIN_ASSET_ORIGIN}/${encodeAssetPath(`${pluginId}/${relativePath}`)}`;
export const cvlThemeAssetUrl = (themeName: string, relativePath: string): string =>
  `${THEME_ASSET_ORIGIN}/${encodeAssetPath(`${themeName}/${relativePath}`)}`;
