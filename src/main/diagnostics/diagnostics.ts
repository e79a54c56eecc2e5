/*
 * Gathers a description of the installation, the workspace's sizes and its settings for export or
 * copying. `diagnostics` joins the parts, and `installation` also stands alone for the problem
 * report. Sizes are counted from the files on disk, and the settings are read raw and then
 * redacted by name. Without an open workspace both of those are null. The workspace's full path is
 * part of the result.
 */
import { readFile } from 'node:fs/promises';
import { release } from 'node:os';
import { APP_DIR, appFolder } from '@corvelane/core/workspace/app-folder';
import { isObject } from '@corvelane/protocol/util/objects';
import { parseJson } from '@corvelane/storage/json-file';
import { readSecret } from '../secrets/provider-keys.ts';
import { runtimeVersion } from '../self-test/runtime-manifest.ts';
import type { Shell } from '../shell.ts';
import { appVersion } from '../start/identity.ts';
import { countPages, fileSize, folderSize } from './folder-size.ts';

/** Describes the installation and the size of the workspace, with nothing of what is in it. */
export async function diagnostics({ workspace, vault, main }: Pick<Shell, 'workspace' | 'vault' | 'main'>) {
  const root = workspace.path;
  return {
    exportedAt: new Date().toISOString(),
    ...(await installation(main)),
    provider: { source: readSecret(vault, 'anthropic').source },
    workspace: root && (await workspaceSizes(root)),
    settings: root && (await redactedSettings(root)),
  };
}

/**
 * Works without a main window, leaving the browser version empty. A runtime version that cannot be
 * read becomes null, so that one failure does not cost the whole description.
 */
export async function installation(main: Shell['main']) {
  const runtime = {
    desktop: appVersion,
    browser: main?.browser.version ?? '',
    node: process.versions.node,
    nodeRuntime: await runtimeVersion().catch(() => null),
    platform: process.platform,
    osVersion: release(),
    arch: process.arch,
  };
  return { app: { version: appVersion }, runtime };
}

/**
 * Content leaves out the application's own folder, whose parts are measured one by one under
 * `appData`, so the index or the trash does not swell the figure for the person's files.
 */
async function workspaceSizes(root: string) {
  const inApp = (name: string): string => appFolder(root, name);
  return {
    path: root,
    pages: await countPages(root),
    content: await folderSize(root, APP_DIR),
    appData: {
      indexDbBytes: await fileSize(inApp('index.db')),
      historyDbBytes: await fileSize(inApp('history.db')),
      shadow: await folderSize(inApp('shadow')),
      trash: await folderSize(inApp('trash')),
      threads: await folderSize(inApp('threads')),
    },
  };
}

/** As they are on disk, since it may be just those that are wrong. */
async function redactedSettings(root: string): Promise<unknown> {
  const text = await readFile(appFolder(root, 'settings.json'), 'utf8').catch(() => '');
  const parsed = parseJson(text);
  // Text that does not parse is reported as null, not as an error, because broken settings may be
  // the very reason for the export.
  if (!parsed.ok) return null;
  const settings = parsed.value;
  // Valid JSON that is no object, such as a bare number, is returned unchanged, since it has no
  // sections to redact.
  if (!isObject(settings)) return settings;
  const { ui } = settings;
  // Only the entries of `ui` that name pages are replaced, so the others, such as the theme, stay
  // readable. A `ui` that is no object is left as found.
  const redacted = isObject(ui) ? { ...settings, ui: without(PAGES_IN_UI, ui) } : settings;
  return without(
    PERSONAL.filter((section) => isObject(settings[section])),
    redacted,
  );
}

/** Who the person is, and what they have called their pages and folders. */
const PERSONAL = ['profile', 'artifacts', 'templates'];
/**
 * A new `ui` setting that holds page or folder names has to be added here, since names not listed
 * are passed on with their values.
 */
const PAGES_IN_UI = ['favorites', 'recentPages', 'lastOpenPage', 'editorWorkspace'];

/**
 * Replaces values but keeps the names, so a reader can still tell that a setting was present: {
 * theme: 'dark', favorites: ['a.md'] } without 'favorites' becomes { theme: 'dark', favorites:
 * '[redacted]' }. A listed name that is absent is not added, and the record passed in is not
 * changed.
 */
const without = (names: readonly string[], record: Readonly<Record<string, unknown>>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(record).map(([name, value]) => [name, names.includes(name) ? '[redacted]' : value]),
  );
