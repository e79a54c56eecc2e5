// The three ways into a plugin: a command, an export that its view calls, and a watch's delivery.
import { isObject } from '@corvelane/protocol';
import {
  CvlError,
  errorMessage,
  isPluginApiErrorCode,
  notFound,
} from '@corvelane/protocol/model/plugins/plugin-errors';
import type { PluginWatchEventKind } from '@corvelane/protocol/model/plugins/plugin-watches';
import { MarshalError, type Json } from '../marshal.ts';
import type { RunningPlugin } from '../running-plugin.ts';
import type { PluginBridgeState } from './bridge-state.ts';

/** Made for each call, and never shown to plugin code. */
export const newInvocationId = (): string => crypto.randomUUID();

/**
 * An overflow carries no path, so code that takes these events has to check `kind` before it reads
 * `path`.
 */
export type PluginWatchEvent = { kind: PluginWatchEventKind; path: string } | { kind: 'overflow' };

/**
 * The page goes two ways: to the session that `during` opens for this call, and to the plugin as
 * `ctx.currentPage`. The prelude looks the command up and answers with an `ok` record, which
 * `valueOf` turns into a value or an error.
 */
export async function invokePluginCommand(
  state: PluginBridgeState,
  instance: RunningPlugin,
  commandId: string,
  { currentPage, invocationId = newInvocationId() }: { currentPage: string | null; invocationId?: string },
  args?: { text?: string | undefined },
): Promise<Json> {
  // Nothing else of the request reaches the plugin.
  const given = args === undefined ? null : args.text === undefined ? {} : { text: args.text };
  // No args reach the plugin as null, args without text as {}, and only a given text as { text }.
  const answer = await state
    .session(instance.pluginId)
    .during(invocationId, currentPage, () =>
      instance.callExport('__invokeCommand', [commandId, { currentPage }, given]),
    );
  return valueOf(answer, `command "${commandId}"`, '__invokeCommand', 'command failed');
}

export async function invokePluginExport(
  state: PluginBridgeState,
  instance: RunningPlugin,
  exportName: string,
  args: unknown = null,
  invocationId = newInvocationId(),
): Promise<Json> {
  const { pluginId } = instance;
  // Those are the host's own.
  if (exportName.startsWith('__')) throw notFound(`plugin "${pluginId}" has no exported function "${exportName}"`);
  // An export is called for no page, hence the null.
  const answer = await state.session(pluginId).during(invocationId, null, async () => {
    try {
      return await instance.callExportThrough('__invokeExport', exportName, [exportName, args]);
    } catch (error) {
      // What the plugin's function throws does not arrive here, since the prelude's `__answerOf`
      // has already made it an `ok: false` answer. This catches failures of the call itself, and a
      // MarshalError keeps its class.
      throw error instanceof MarshalError ? error : new CvlError(errorMessage(error), 'plugin-error');
    }
  });
  return valueOf(answer, `export "${exportName}"`, '__invokeExport', 'the export failed');
}

export async function deliverPluginWatch(
  state: PluginBridgeState,
  instance: RunningPlugin,
  watchId: string,
  event: PluginWatchEvent,
  invocationId = newInvocationId(),
): Promise<{ delivered: boolean }> {
  const answer = await state
    .session(instance.pluginId)
    .during(invocationId, null, () => instance.callExport('__deliverWatch', [watchId, event]));
  // The prelude does not wrap a watch handler in `__answerOf`, so there is no `ok` to look at,
  // only whether a handler was found.
  if (!isObject(answer)) throw malformed(`watch "${watchId}" delivery`, '__deliverWatch');
  return { delivered: answer['delivered'] === true };
}

/**
 * The answer comes from the plugin's side, so each field is checked before use. A code that is not
 * one of the plugin API's becomes "plugin-error", and a message that is no string gives way to
 * `otherwise`.
 */
function valueOf(answer: Json, what: string, entry: string, otherwise: string): Json {
  if (!isObject(answer)) throw malformed(what, entry);
  const { ok, value, code, message } = answer as Record<string, Json | undefined>;
  if (ok === true) return value ?? null;
  throw new CvlError(
    typeof message === 'string' ? message : otherwise,
    isPluginApiErrorCode(code) ? code : 'plugin-error',
  );
}

const malformed = (what: string, entry: string): CvlError =>
  new CvlError(`${what} returned a malformed result — the prelude's ${entry} contract was not honored`, 'plugin-error');
