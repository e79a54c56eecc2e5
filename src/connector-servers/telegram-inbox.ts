import { z } from 'zod';

const Chat = z.object({
  id: z.number(),
  type: z.string(),
  title: z.string().optional(),
  username: z.string().optional(),
  first_name: z.string().optional(),
});
type Chat = z.infer<typeof Chat>;

const FILE_KINDS = ['photo', 'video', 'voice', 'audio', 'sticker', 'poll', 'location'];

/** What else a message may hold is told by its name alone. */
export const Message = z.looseObject({
  message_id: z.number(),
  date: z.number(),
  chat: Chat,
  from: z.object({ first_name: z.string(), last_name: z.string().optional() }).optional(),
  sender_chat: Chat.optional(),
  text: z.string().optional(),
  caption: z.string().optional(),
  reply_to_message: z.object({ message_id: z.number() }).optional(),
  document: z.object({ file_name: z.string().default('document') }).optional(),
});
type Message = z.infer<typeof Message>;

/** One that cannot be read must not hide the others, since it stays in the batch for a day. */
const Received = Message.optional().catch(undefined);
const Update = z.object({
  update_id: z.number(),
  message: Received,
  edited_message: Received,
  channel_post: Received,
  edited_channel_post: Received,
  my_chat_member: z.object({ chat: Chat, new_chat_member: z.object({ status: z.string() }) }).optional(),
});
export const Updates = z.array(Update);
type Update = z.infer<typeof Update>;

export const UPDATE_KINDS = Object.keys(Update.shape).filter((key) => key !== 'update_id');

/** The most that Telegram gives at once. */
const BATCH = 100;
const MOST_MESSAGES = 2000;

/**
 * What reached the bot. Telegram has no history: it hands out what came within a day, and forgets what was confirmed. So
 * only the older half of a full batch is ever confirmed, and the next program still finds the latest messages.
 */
export class TelegramInbox {
  readonly #fetch: (offset: number | undefined) => Promise<Update[]>;
  readonly #chats = new Map<number, Chat>();
  readonly #messages = new Map<string, Message>();
  #refreshing: Promise<void> | null = null;

  constructor(fetch: (offset: number | undefined) => Promise<Update[]>) {
    this.#fetch = fetch;
  }

  /** Telegram refuses to be asked by two at a time. */
  refresh(): Promise<void> {
    this.#refreshing ??= this.#readAll().finally(() => (this.#refreshing = null));
    return this.#refreshing;
  }

  async #readAll(): Promise<void> {
    let offset: number | undefined;
    for (;;) {
      const updates = await this.#fetch(offset);
      for (const update of updates) this.#take(update);
      if (updates.length < BATCH) return;
      offset = updates[BATCH / 2]!.update_id;
    }
  }

  #take(update: Update): void {
    const { my_chat_member: membership } = update;
    const message = update.message ?? update.edited_message ?? update.channel_post ?? update.edited_channel_post;
    if (message) this.keep(message);
    if (!membership) return;
    if (['left', 'kicked'].includes(membership.new_chat_member.status)) this.#chats.delete(membership.chat.id);
    else this.#chats.set(membership.chat.id, membership.chat);
  }

  keep(message: Message): void {
    this.#chats.set(message.chat.id, message.chat);
    this.#messages.set(`${message.chat.id}/${message.message_id}`, message);
    if (this.#messages.size > MOST_MESSAGES) this.#messages.delete(this.#messages.keys().next().value!);
  }

  chats() {
    return [...this.#chats.values()].map(({ id, type, username, ...chat }) => ({
      id: String(id),
      name: chat.title ?? chat.first_name ?? username,
      kind: type,
      ...(username && { username: `@${username}` }),
    }));
  }

  /** The latest messages of a chat, oldest first. */
  messages(chatId: string, limit: number) {
    return [...this.#messages.values()]
      .filter(({ chat }) => String(chat.id) === chatId || `@${chat.username}` === chatId)
      .toSorted((a, b) => a.message_id - b.message_id)
      .slice(-limit)
      .map(readable);
  }
}

function readable(message: Message) {
  const { message_id, date, from, sender_chat, text, caption, reply_to_message, document, chat } = message;
  const person = from && [from.first_name, from.last_name].filter(Boolean).join(' ');
  const files = [document?.file_name, ...FILE_KINDS.filter((kind) => kind in message)].filter(Boolean);
  return {
    id: message_id,
    at: new Date(date * 1000).toISOString(),
    from: sender_chat?.title ?? person ?? chat.title,
    text: text ?? caption ?? '',
    ...(reply_to_message && { reply_to: reply_to_message.message_id }),
    ...(files.length > 0 && { files }),
  };
}
