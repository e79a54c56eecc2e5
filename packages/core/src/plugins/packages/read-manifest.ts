import { manifestError, PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { parseJson } from '@corvelane/storage';

export const MANIFEST_FILE = 'manifest.json';

/** A package's manifest, or one sentence about why it has none. */
export async function readManifest(
  read: (path: string) => Promise<string>,
): Promise<{ manifest: PluginManifest; error?: never } | { error: string; manifest?: never }> {
  const json = parseJson(await read(MANIFEST_FILE).catch(() => ''));
  const value = json.ok ? json.value : null;
  const error = manifestError(value);
  return error === null ? { manifest: PluginManifest.parse(value) } : { error };
}
