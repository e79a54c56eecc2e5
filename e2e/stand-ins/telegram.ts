// Telegram as one bot sees it: what was sent waits until the bot confirms it, at most a hundred at a time.
import { playService, type WebService } from './web-service.ts';

export interface StandInTelegram extends WebService {
  token: string;
  /** Somebody writes in the group "Lantern makers". */
  say(text: string, more?: object): void;
  /** What the bot has not confirmed. */
  readonly waiting: readonly { update_id: number }[];
  readonly sent: object[];
}

const GROUP = { id: -1001, type: 'supergroup', title: 'Lantern makers' };
const ADA = { id: 7, first_name: 'Ada', last_name: 'Byron' };

export async function startTelegram(): Promise<StandInTelegram> {
  const sent: object[] = [];
  const waiting: { update_id: number }[] = [];
  // This very object is what the caller gets in the end, so a token set on it is the one that the
  // next request must show.
  const state = { token: '123:known-token' };
  // Shared by both directions, so that no two messages have the same id.
  let count = 0;

  const result = (body: unknown) => ({ body: { ok: true, result: body } });
  const refused = (status: number, description: string) => ({
    status,
    body: { ok: false, error_code: status, description },
  });
  const service = await playService('https://api.telegram.org', ({ path, body }) => {
    const method = path.split('/').at(-1)!;
    // The method is the last part of the path, and the rest must match exactly. A wrong token
    // therefore looks like an unknown address.
    if (path !== `/bot${state.token}/${method}`) return refused(404, 'Not Found');
    const input = body as { offset?: number; chat_id?: string; text?: string };
    switch (method) {
      case 'getMe':
        return result({ id: 1, is_bot: true, first_name: 'Lamp', username: 'lamp_bot' });
      case 'getUpdates': {
        // An offset confirms everything below it. With 501, 502 and 503 waiting, offset 503 finds
        // index 2 and drops the first two; offset 504 finds nothing, so all three go. Without an
        // offset nothing is dropped.
        const confirmed = waiting.findIndex(({ update_id }) => update_id >= (input.offset ?? 0));
        waiting.splice(0, confirmed === -1 ? waiting.length : confirmed);
        // A copy, so the updates come again at the next request until an offset passes them.
        return result(waiting.slice(0, 100));
      }
      case 'setMessageReaction':
        sent.push(input);
        return result(true);
      case 'sendMessage':
        // The id has to come as a string: the number -1001 is refused like a foreign chat.
        if (input.chat_id !== String(GROUP.id)) return refused(400, 'Bad Request: chat not found');
        sent.push(input);
        return result({ message_id: ++count, date: 1_777_626_000, chat: GROUP, from: ADA, text: input.text });
      default:
        return refused(404, 'Not Found');
    }
  });

  function say(text: string, more = {}): void {
    const message = { message_id: ++count, date: 1_777_622_400 + count, chat: GROUP, from: ADA, text, ...more };
    // The first message gets 501. Messages of the bot raise the count too, which leaves gaps, but
    // the ids still rise in the order of the list, and confirming relies on that.
    waiting.push(Object.assign({ update_id: 500 + count }, { message }));
  }
  return Object.assign(state, service, { say, waiting, sent });
}
