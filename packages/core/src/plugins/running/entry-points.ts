/*
 * Hands out the code that a plugin brings, its two scripts and the markup of its views, after
 * checking the package against the grants. Both readers take the package from the trusted store,
 * so the check rests on the files as they are now. Refusals for lack of approval are noted with
 * the broker before the error is thrown; a part that is merely missing is only reported as not
 * found.
 */
import { notFound, permissionDenied } from '@corvelane/protocol/model/plugins/plugin-errors';
import { pluginPackagePath } from '@corvelane/protocol/model/plugins/plugin-package-paths';
import type { PluginStoppedCode } from '@corvelane/protocol/model/plugins/plugins';
import { readPluginPackageText } from '@corvelane/plugin-host/engine';
import type { Plugins } from '../plugins.ts';

/** Notes that a part of a package was wanted and refused. */
export function noteRefusal(
  { broker }: Pick<Plugins, 'broker'>,
  pluginId: string,
  resource: string,
  stopped: PluginStoppedCode,
): void {
  broker.decide({ pluginId, capability: 'extension', resource, stopped });
}

const ENTRY_NAMES = { main: 'worker', editor: 'editor' } as const;

/** The text of one of a plugin's two scripts, if its package is the approved one to the byte. */
export async function readEntryPoint(
  plugins: Pick<Plugins, 'broker' | 'grants' | 'trusted' | 'engine'>,
  pluginId: string,
  which: 'main' | 'editor',
): Promise<string> {
  const { grants, trusted, engine } = plugins;
  // Without a grant the package is not even read.
  const entry = grants.entry(pluginId);
  if (!entry) {
    noteRefusal(plugins, pluginId, which, 'not-enabled-here');
    throw permissionDenied(`plugin "${pluginId}" has no grant on this computer`);
  }
  const found = await trusted.read(pluginId);
  // Also true for a package that is gone, has a broken manifest or could not be fingerprinted.
  if (!found?.manifest || found.fingerprint !== entry.grant.fingerprint) {
    const code = found ? grants.status(found).code : 'not-enabled-here';
    if (code !== 'enabled') noteRefusal(plugins, pluginId, which, code);
    // No fingerprint means there was nothing to compare, so the package counts as unreadable and
    // not as changed.
    throw found?.fingerprint === undefined
      ? notFound(`plugin "${pluginId}" could not be read`)
      : permissionDenied(`The plugin “${pluginId}” is stopped because its files changed since it was approved.`);
  }
  const file = found.manifest.extension?.[which];
  if (file === undefined) throw notFound(`plugin "${pluginId}" declares no ${ENTRY_NAMES[which]} entry point`);
  const path = pluginPackagePath(pluginId, file);
  // An unusable path and a failed read both become null. An empty file is still text and passes.
  const text = path === null ? null : await engine.pluginPackages.read(path).catch(() => null);
  if (text === null) throw notFound(`plugin "${pluginId}" has no file "${file}"`);
  return text;
}

/** The markup of a plugin's view. Nobody reviewed it: it belongs into a sandboxed frame. */
export async function readViewSource(plugins: Plugins, pluginId: string, viewId: string): Promise<string> {
  const { grants, trusted, neighbours } = plugins;
  const found = await trusted.read(pluginId);
  if (!found) {
    noteRefusal(plugins, pluginId, viewId, 'not-enabled-here');
    throw notFound(`plugin "${pluginId}" is not installed here`);
  }
  // The status covers a changed package as well as a disabled one, and its sentence goes into the
  // error.
  const { code, sentence } = grants.status(found);
  if (code !== 'enabled') {
    noteRefusal(plugins, pluginId, viewId, code);
    throw permissionDenied(`plugin "${pluginId}" is not running: ${sentence}`);
  }
  // A manifest without views ends in the same error as an unknown id.
  const view = found.manifest?.contributes?.views?.find(({ id }) => id === viewId);
  if (!view) throw notFound(`plugin "${pluginId}" declares no view "${viewId}"`);
  const html = await readPluginPackageText(neighbours, pluginId, view.source);
  if (html === null) throw notFound(`view "${viewId}" of plugin "${pluginId}" has no file "${view.source}"`);
  return html;
}
