/*
 * Follows each plugin invocation from its start event to its end, in a map by invocation id. A
 * start only sets a timer, and the activity is shown when that fires; the end clears the timer,
 * closes the activity and may tell the outcome in a toast. Notes that arrive in between are kept
 * on the map entry, where the timer and the end read them.
 */
import type { EngineEvent } from '@corvelane/protocol';
import type { ActivityRegistry } from '../../app/engine/activity-registry.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import type { Engine } from '../../app/engine/engine.ts';
import type { Toasts } from '../../app/engine/toasts.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { costValue } from '../../ui/format/costs.ts';

/** What takes less is never seen at work. */
const SHOWN_AFTER_MS = 300;

type InvocationEvent = Extract<EngineEvent, { type: 'plugin.invocation' }>;

interface Running {
  readonly pluginId: string;
  readonly shown: ReturnType<typeof setTimeout>;
  detail?: string;
  /** It said itself what came of it. */
  hasToasted?: boolean;
}

/** Shows what plugins are doing, and says how it ended. */
export function invocations(
  engine: Pick<Engine, 'pluginInvocationCost' | 'refreshPluginRows'>,
  activity: ActivityRegistry,
  toast: Toasts,
) {
  const running = new Map<string, Running>();

  function start({ invocationId: id, pluginId, label }: InvocationEvent): void {
    // The detail is looked up when the timer fires, so one noted within the first 300 ms is shown
    // from the beginning.
    const show = (): void =>
      activity.begin({ kind: 'plugin', id, label, ownerId: pluginId, detail: running.get(id)?.detail });
    running.set(id, { pluginId, shown: setTimeout(show, SHOWN_AFTER_MS) });
  }

  function settle({ invocationId: id, pluginId, pluginName, kind, outcome, errorMessage }: InvocationEvent): void {
    const known = running.get(id);
    // An invocation that ends after 120 ms is never shown, since its timer goes here. For an
    // unknown id this clears undefined, which does nothing.
    clearTimeout(known?.shown);
    running.delete(id);
    activity.end('plugin', id);
    if (outcome === 'error') {
      toast.error(errorSentence(errorMessage || 'The plugin command failed.'));
      // The engine may have stopped it for that.
      inBackground('Reading the plugins', engine.refreshPluginRows());
    } else if (kind === 'command' && !known?.hasToasted) {
      inBackground('Telling that a plugin is done', tellDone(pluginId, pluginName, id));
    }
  }

  async function tellDone(pluginId: string, name: string, id: string): Promise<void> {
    // A cost that cannot be read counts as 0, so the message still comes.
    const cost = costValue(await engine.pluginInvocationCost(pluginId, id).catch(() => 0), 'estimated');
    // An empty cost drops the dot as well.
    toast.success(`${name} done${cost && ` · ${cost}`}`);
  }

  return {
    follow: (event: InvocationEvent): void => (event.phase === 'start' ? start(event) : settle(event)),
    noteToast: (id: string): void => {
      const known = running.get(id);
      if (known) known.hasToasted = true;
    },
    noteDetail: (id: string, detail: string): void => {
      const known = running.get(id);
      if (known) known.detail = detail;
      activity.update('plugin', id, { detail });
    },
    /** Forgets what others than these plugins were doing. */
    keepOnly: (pluginIds: ReadonlySet<string>): void => {
      // A Map may lose the current entry while it is iterated.
      for (const [id, { pluginId, shown }] of running) {
        if (pluginIds.has(pluginId)) continue;
        clearTimeout(shown);
        running.delete(id);
        activity.end('plugin', id);
      }
    },
  };
}
