// What a plugin keeps for itself: one document, its settings, and the files of its package.
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { pluginPackageRoot } from '@corvelane/protocol/model/plugins/plugin-package-paths';
import type { PluginSettingField } from '@corvelane/protocol/model/plugins/plugin-contributions';
import { CvlError, notFound, permissionDenied } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { HostFunctions } from '../host-functions.ts';
import { DEFAULT_CAPS, MarshalError, utf8Length, type Json } from '../marshal.ts';
import { isRecord, text } from './arguments.ts';
import type { PluginBridgeState } from './bridge-state.ts';
import type { BridgeContext } from './context.ts';
import type { PluginNeighbours } from './neighbours.ts';

/**
 * Applies to the UTF-8 bytes of the JSON text, not to its characters: the document "é" counts 4,
 * two for the letter and two for its quotes.
 */
const LOCAL_STORAGE_CAP_BYTES = DEFAULT_CAPS.maxTotalBytes;

type SettingValue = string | boolean;

export function ownDataFunctions({ pluginId, neighbours }: BridgeContext): HostFunctions {
  // Asked at each storage call rather than once when the functions are made, so a change in the
  // grant counts from the next call on. "ask" is refused like "deny".
  function assertStorage(): void {
    if (neighbours.broker.decide({ pluginId, capability: 'storage' }) !== 'allow')
      throw permissionDenied(`plugin "${pluginId}" has no storage capability`);
  }
  return {
    async storageLocalGet() {
      assertStorage();
      return readJson(neighbours, dataPath(pluginId, 'data.json'));
    },

    // The default matters: JSON.stringify gives undefined, not text, for an undefined document.
    async storageLocalSet([doc = null]) {
      assertStorage();
      const written = JSON.stringify(doc);
      // Checked before the write, so a document over the cap leaves the stored one as it was.
      if (utf8Length(written) > LOCAL_STORAGE_CAP_BYTES)
        throw new CvlError(`local storage is limited to ${LOCAL_STORAGE_CAP_BYTES} bytes`, 'storage-cap');
      await neighbours.data.writeAtomic(dataPath(pluginId, 'data.json'), written);
      return null;
    },

    async settingsGet([first]) {
      const name = text(first, 'name');
      const field = (await settingFields(neighbours, pluginId)).find((known) => known.name === name);
      // A name that the manifest does not declare gives null, even if the settings file holds a
      // value for it.
      if (!field) return null;
      // A sensitive setting is answered from the secret store alone; the settings file is not
      // consulted, nor is the field's default.
      if (field.sensitive) return neighbours.secretSetting(pluginId, name) ?? null;
      return settingValue(field, await storedSettings(neighbours, pluginId));
    },

    async assetsText([first]) {
      const path = text(first, 'path');
      const found = await readPluginPackageText(neighbours, pluginId, path);
      if (found === null) throw notFound(`plugin "${pluginId}" has no asset "${path}"`);
      return found;
    },
  };
}

/** The settings that may lie in the workspace, as the plugin sees them. */
export async function readNonSensitiveSettings(
  neighbours: PluginNeighbours,
  pluginId: string,
): Promise<Record<string, SettingValue | null>> {
  const fields = await settingFields(neighbours, pluginId);
  const stored = await storedSettings(neighbours, pluginId);
  return Object.fromEntries(
    fields.filter(({ sensitive }) => !sensitive).map((field) => [field.name, settingValue(field, stored)]),
  );
}

/** Keeps what was stored under other names. Secrets, and names that the plugin does not declare, are left out. */
export async function writeNonSensitiveSettings(
  neighbours: PluginNeighbours,
  state: PluginBridgeState,
  pluginId: string,
  values: Readonly<Record<string, SettingValue>>,
): Promise<void> {
  const fields = await settingFields(neighbours, pluginId);
  // Object.hasOwn keeps a field named like an inherited member, such as "toString", from counting
  // as given.
  const kept = fields.filter(({ name, sensitive }) => !sensitive && Object.hasOwn(values, name));
  // Reading and writing belong in one turn of the mutex. Otherwise two writers could start from
  // the same stored values, and the later would undo the earlier one's change. With { a: "1", b:
  // "2" } stored and { a: "3" } given, { a: "3", b: "2" } is written.
  await state.settingsMutex(pluginId).run(async () => {
    const stored = await storedSettings(neighbours, pluginId);
    const changed = { ...stored, ...Object.fromEntries(kept.map(({ name }) => [name, values[name]!])) };
    await neighbours.data.writeAtomic(dataPath(pluginId, 'settings.json'), JSON.stringify(changed));
  });
}

/** A text file of the plugin's package, or null when there is none. */
export async function readPluginPackageText(
  neighbours: Pick<PluginNeighbours, 'packageFile'>,
  pluginId: string,
  path: string,
): Promise<string | null> {
  // An id that has no package folder counts as having no file, whereas `dataPath` throws for it.
  const file = pluginPackageRoot(pluginId) === null ? null : await neighbours.packageFile(pluginId, path);
  if (!file) return null;
  // The size is known before the text is loaded, so a file that is too large is refused without
  // being read.
  if (file.size > DEFAULT_CAPS.maxStringBytes)
    throw new MarshalError(
      'marshal-size',
      `"${path}" is ${file.size} bytes, over the ${DEFAULT_CAPS.maxStringBytes}-byte boundary ceiling`,
    );
  // A file that was found but then cannot be read is reported as missing.
  return file.text().catch(() => null);
}

async function settingFields(neighbours: PluginNeighbours, pluginId: string): Promise<readonly PluginSettingField[]> {
  // No manifest, no contributions and no settings all come to an empty list, so the plugin then
  // has no setting to read or write.
  return (await neighbours.manifest(pluginId))?.contributes?.settings ?? [];
}

async function storedSettings(neighbours: PluginNeighbours, pluginId: string): Promise<{ [name: string]: Json }> {
  const stored = await readJson(neighbours, dataPath(pluginId, 'settings.json'));
  // Callers spread this and look names up in it, so a file that is missing or holds something
  // other than a record becomes {}.
  return isRecord(stored) ? stored : {};
}

/** A stored value that no longer fits its field counts for nothing. */
function settingValue(field: PluginSettingField, stored: { [name: string]: Json }): SettingValue | null {
  const value = Object.hasOwn(stored, field.name) ? stored[field.name] : undefined;
  // A missing value is undefined and fails both typeof checks, which leads to the default. A
  // dropdown with the choices ["a", "b"] and "c" stored falls back as well; a dropdown that lists
  // no choices takes any string.
  const fits =
    field.type === 'checkbox'
      ? typeof value === 'boolean'
      : typeof value === 'string' && !(field.type === 'dropdown' && field.data && !field.data.includes(value));
  return fits ? (value as SettingValue) : (field.default ?? null);
}

/** One that only cannot be read now must not pass for an empty one, which the next write would make it. */
async function readJson({ data }: PluginNeighbours, path: string): Promise<Json> {
  const written = await data.read(path).catch((error: unknown) => {
    // The JSON text for null, so that a missing file takes the same way through the parser as a
    // stored one. Other failures go on to the caller, which stops `writeNonSensitiveSettings`
    // before it writes.
    if (errorCode(error) === 'ENOENT') return 'null';
    throw error;
  });
  try {
    return JSON.parse(written) as Json;
  } catch {
    return null;
  }
}

function dataPath(pluginId: string, name: string): string {
  const root = pluginPackageRoot(pluginId);
  // Thrown before a path is built, so no read or write happens for an id without a package folder.
  if (root === null) throw new CvlError(`unsafe plugin id: ${pluginId}`, 'plugin-error');
  return `${root}/${name}`;
}
