/*
 * Reads the manifest of one package and gives either the parsed value or a sentence of error, with
 * one generic reader that is set up for plugins and for themes.
 */
import { manifestError, PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { ThemeManifest, themeManifestError } from '@corvelane/protocol/model/plugins/themes';
import { parseJson } from '@corvelane/storage';

export const MANIFEST_FILE = 'manifest.json';

type Read = (path: string) => Promise<string>;
type Outcome<Manifest> = { manifest: Manifest; error?: never } | { error: string; manifest?: never };

/** Finds a package's manifest, or one sentence about why it has none. */
const manifestReader =
  <Manifest>(schema: { parse: (value: unknown) => Manifest }, errorOf: (value: unknown) => string | null) =>
  async (read: Read): Promise<Outcome<Manifest>> => {
    // A failed read turns into text too, so it ends in the sentence of `errorOf` instead of a
    // rejection.
    const json = parseJson(await read(MANIFEST_FILE).catch(() => ''));
    const value = json.ok ? json.value : null;
    const error = errorOf(value);
    // The schema parses only what `errorOf` has passed.
    return error === null ? { manifest: schema.parse(value) } : { error };
  };

export const readManifest = manifestReader(PluginManifest, manifestError);
export const readThemeManifest = manifestReader(ThemeManifest, themeManifestError);
