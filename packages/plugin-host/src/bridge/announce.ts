// Tells every window which plugin runs what, and how it ended.
import type { EngineEvent } from '@corvelane/protocol';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { errorMessage, isPluginApiErrorCode } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { PluginInvocationKind } from '@corvelane/protocol/model/plugins/plugin-grants';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';

export interface Invocation {
  pluginId: string;
  invocationId: string;
  kind: PluginInvocationKind;
  /** The command's id, the export's name, or the watch's pattern. */
  subject: string;
}

/** Made by the host from the manifest, so that no plugin can pose as another. */
function invocationText(
  manifest: PluginManifest | null,
  { pluginId, kind, subject }: Omit<Invocation, 'invocationId'>,
): { pluginName: string; label: string } {
  const pluginName = manifest?.name ?? pluginId;
  // A command `go` titled "Run" in plugin "P" reads "P — Run". Without a manifest or a title it
  // reads by its id.
  const title = manifest?.contributes?.commands?.find(({ id }) => id === subject)?.title;
  const what = kind === 'command' ? (title ?? subject) : `${kind}: ${subject}`;
  return { pluginName, label: `${pluginName} — ${what}` };
}

interface ActivitySink {
  manifest: (pluginId: string) => Promise<PluginManifest | null>;
  emit: (event: EngineEvent) => void;
}

export async function announcingInvocation<T>(
  { manifest, emit }: ActivitySink,
  invocation: Invocation,
  body: () => Promise<T>,
): Promise<T> {
  const { pluginId, invocationId, kind } = invocation;
  // Awaited before the start is announced: if the manifest cannot be read, the body does not run
  // and no event goes out.
  const text = invocationText(await manifest(pluginId), invocation);
  // Shared by both events, so that a settle carries the same id and label as its start.
  const announced = { type: 'plugin.invocation', pluginId, invocationId, kind, ...text } as const;
  emit({ ...announced, phase: 'start' });
  try {
    const value = await body();
    emit({ ...announced, phase: 'settle', outcome: 'ok' });
    return value;
  } catch (error) {
    // A code goes into the event only if it is one of the plugin API's own; other failures are
    // announced by their message alone.
    const code = errorCode(error);
    emit({
      ...announced,
      phase: 'settle',
      outcome: 'error',
      ...(isPluginApiErrorCode(code) && { errorCode: code }),
      errorMessage: errorMessage(error),
    });
    // Passed on unchanged, since announcing a failure does not handle it.
    throw error;
  }
}
