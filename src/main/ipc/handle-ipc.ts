import type { Caller, Wire } from '@corvelane/desktop';
import { reasonInWords } from '@corvelane/protocol/util/system-reason';
import { IPC_BAD_PAYLOAD } from '@corvelane/shared/bad-payload';
import type { Answer, AskChannel, SayChannel, Told, TellChannel } from '@corvelane/shared/channels';
import { IPC_ARGS, type Args } from './args.ts';

/** Answers a channel of the page. The handler gets checked arguments, and after them who called. */
export function handleIpc<Channel extends AskChannel>(
  wire: Pick<Wire, 'answer'>,
  channel: Channel,
  handler: (...args: [...Args<Channel>, Caller]) => Answer<Channel> | Promise<Answer<Channel>>,
): void {
  wire.answer(channel, async (caller, given) => {
    const args = checked(channel, given);
    if (!args) throw new Error(IPC_BAD_PAYLOAD);
    try {
      return await handler(...args, caller);
    } catch (error) {
      console.warn(`ipc: ${channel} failed`, error);
      // The page gets nothing but the message of a failure, and shows it to the person.
      throw new Error(reasonInWords(error), { cause: error });
    }
  });
}

/** Hears a channel on which the page expects no answer. */
export function onIpc<Channel extends SayChannel>(
  wire: Pick<Wire, 'hear'>,
  channel: Channel,
  listener: (...args: [...Args<Channel>, Caller]) => void,
): void {
  wire.hear(channel, (caller, given) => {
    const args = checked(channel, given);
    if (args) listener(...args, caller);
  });
}

export function tellPage<Channel extends TellChannel>(
  wire: Pick<Wire, 'tell'>,
  channel: Channel,
  value: Told<Channel>,
): void {
  wire.tell(channel, value);
}

function checked<Channel extends AskChannel | SayChannel>(channel: Channel, given: unknown[]): Args<Channel> | null {
  const result = IPC_ARGS[channel].safeParse(given);
  if (result.success) return result.data as Args<Channel>;
  warnBadPayload(channel);
  return null;
}

/** The arguments themselves may hold secrets and stay out of the log. */
function warnBadPayload(channel: string): void {
  console.warn(`ipc: ${channel} was called with arguments its schema refuses`);
}
