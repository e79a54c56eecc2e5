/*
 * Lets a plugin register watches and remembers how each registration turned out. The arguments are
 * checked first, so a malformed call throws before anything is registered or recorded. `admitted`
 * later waits for the recorded outcomes and answers the ids whose registration succeeded, in the
 * order of the calls.
 */
import { PluginWatchEventKind, type PluginWatchSpec } from '@corvelane/protocol/model/plugins/plugin-watches';
import type { HostFunctions } from '../host-functions.ts';
import type { Json } from '../marshal.ts';
import { record, text, wrongType } from './arguments.ts';
import type { BridgeContext } from './context.ts';

/** Also answers which watches were admitted until now, once that is known of each. */
export function watchFunctions({ pluginId, neighbours }: BridgeContext): {
  functions: HostFunctions;
  admitted: () => Promise<string[]>;
} {
  const outcomes: Promise<string | null>[] = [];
  return {
    admitted: async () => (await Promise.all(outcomes)).filter((id) => id !== null),
    functions: {
      async watchRegister([first, second]) {
        const id = text(first, 'id');
        if (id === '') throw wrongType('id must not be empty');
        const registration = neighbours.watches.register(pluginId, id, watchSpec(second));
        // Recorded before the await, so that `admitted` also waits for registrations still under
        // way. A refused one is turned into null here, since a single rejection would make
        // `Promise.all` fail for all the others.
        outcomes.push(
          registration.then(
            () => id,
            () => null,
          ),
        );
        await registration;
        return null;
      },
    },
  };
}

function watchSpec(value: Json | undefined): PluginWatchSpec {
  const { pattern, events } = record(value, 'watch spec');
  if (typeof pattern !== 'string' || pattern === '') throw wrongType('watch spec.pattern must be a non-empty string');
  if (!Array.isArray(events) || events.length === 0) throw wrongType('watch spec.events must be a non-empty array');
  const kinds = PluginWatchEventKind.array().safeParse(events);
  if (!kinds.success) throw wrongType('watch spec.events entries must be create, change, or delete');
  return { pattern, events: kinds.data };
}
