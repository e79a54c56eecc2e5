import { PLUGIN_EDITOR_CONTEXT_KEY_MAX } from '../../model/plugins/plugin-editor.ts';
import { PluginEditorLease, PluginInvocationKind } from '../../model/plugins/plugin-grants.ts';
import { z } from '../../util/schema.ts';
import { event } from './event.ts';

const plugin = { pluginId: z.string() };
/** Made by the host and never shown to plugin code. */
const invocationId = z.string().min(1);

export const pluginEvents = [
  /** A plugin's status or files changed. */
  event('plugin.changed', { id: z.string() }),
  event('plugin.toast', {
    ...plugin,
    message: z.string(),
    kind: z.enum(['info', 'success', 'error']).optional(),
    /** Lets the window drop its own notice for an invocation that already said how it went. */
    invocationId: invocationId.optional(),
  }),
  event('plugin.invocation', {
    ...plugin,
    invocationId,
    kind: PluginInvocationKind,
    phase: z.enum(['start', 'settle']),
    // Taken from the manifest by the host, so that a plugin cannot pose as another.
    pluginName: z.string(),
    label: z.string(),
    outcome: z.enum(['ok', 'error']).optional(),
    errorCode: z.string().optional(),
    errorMessage: z.string().optional(),
  }),
  event('plugin.setStatus', {
    ...plugin,
    itemId: z.string(),
    text: z.string(),
    invocationId: invocationId.optional(),
  }),
  event('plugin.editorContext', {
    ...plugin,
    key: z.string().min(1).max(PLUGIN_EDITOR_CONTEXT_KEY_MAX),
    value: z.string(),
  }),
  event('plugin.openPage', { ...plugin, path: z.string() }),
  event('plugin.openView', { ...plugin, viewId: z.string() }),
  /** Null takes the window's lease on the editor away. */
  event('plugin.editorLease', { pluginId: z.string().min(1), lease: PluginEditorLease.nullable() }),
  /** The plugin was switched on again or removed, so what the session remembers of it is forgotten. */
  event('plugin.sessionReset', plugin),
] as const;
