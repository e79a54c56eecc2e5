// Lets agents read and write in the Telegram chats that the person's bot was added to.
import { McpServer } from '@modelcontextprotocol/server';
import { z } from 'zod';
import { reads, runBot, told, writes } from './bot-program.ts';
import { askService, type ServiceApi, ServiceRefusal } from './service-api.ts';
import { Message, TelegramInbox, UPDATE_KINDS, Updates } from './telegram-inbox.ts';

/**
 * A bot answer that leaves the flag out reads as false, so the instructions then carry the warning
 * about groups.
 */
const Bot = z.object({ username: z.string(), can_read_all_group_messages: z.boolean().default(false) });
type Bot = z.infer<typeof Bot>;

const ChatId = z
  .string()
  .regex(/^(?:-?\d+|@\w+)$/, 'must be an id, as list_chats gives it, or the @name of a public chat');
const MessageId = z.int().positive();

const telegram = (token: string): ServiceApi => ({
  name: 'Telegram',
  address: `https://api.telegram.org/bot${token}`,
  Refusal: z
    .object({ description: z.string(), parameters: z.object({ retry_after: z.number().optional() }).default({}) })
    .transform((said) => ({ reason: said.description, wait: said.parameters.retry_after })),
});

/**
 * The schema passed in decides the type of the result, so each caller gets its answer already
 * checked and typed.
 */
type Call = <Schema extends z.ZodType>(method: string, body: object, schema: Schema) => Promise<z.infer<Schema>>;

async function signIn(token: string): Promise<() => McpServer> {
  const api = telegram(token);
  // Telegram wraps what it answers in an object under "result". The schema is wrapped in the same
  // way and the wrapper taken off again, so callers only deal with what is inside.
  const call: Call = async (method, body, schema) => {
    const answer = await askService(api, { method: 'POST', path: `/${method}`, body }, z.object({ result: schema }));
    return (answer as { result: z.infer<typeof schema> }).result;
  };
  // Asking for the bot first tries the token before any server exists, and its answer supplies the
  // name and privacy flag for the instructions.
  const bot = await call('getMe', {}, Bot).catch((error: unknown) => {
    // To Telegram, the address of an unknown bot does not exist.
    const isUnknown = error instanceof ServiceRefusal && [401, 404].includes(error.status);
    throw isUnknown ? new Error('Telegram does not accept the bot token.') : error;
  });
  // Each server made by this function gets an inbox of its own, while the call and the bot are
  // shared.
  return () => tools(call, bot);
}

function instructions({ username, can_read_all_group_messages }: Bot): string {
  const sees = `You act in Telegram as the bot @${username}. It sees only messages sent after it joined a chat, and those of about the last day.`;
  if (can_read_all_group_messages) return sees;
  return `${sees} In groups where it is no admin it sees only what is meant for it, until the person turns its privacy mode off with /setprivacy at @BotFather.`;
}

function tools(call: Call, bot: Bot): McpServer {
  // The limit must stay equal to the inbox's batch size of 100. With 50, a full answer would look
  // like the last one and reading would stop early. A timeout of 0 makes Telegram answer at once
  // instead of holding the request open until something arrives.
  const inbox = new TelegramInbox((offset) =>
    call('getUpdates', { offset, limit: 100, timeout: 0, allowed_updates: UPDATE_KINDS }, Updates),
  );
  const server = new McpServer({ name: 'telegram', version: '1.0.0' }, { instructions: instructions(bot) });

  server.registerTool(
    'list_chats',
    { description: 'Lists the chats in which something reached the bot lately.', annotations: reads },
    async () => {
      // The inbox fills only when asked to, so without this the list would lack what came since
      // the last call.
      await inbox.refresh();
      return told(inbox.chats());
    },
  );

  server.registerTool(
    'read_messages',
    {
      description: 'Reads the latest messages of a chat that reached the bot, oldest first.',
      inputSchema: z.object({ chat_id: ChatId, limit: z.int().min(1).max(200).default(50) }),
      annotations: reads,
    },
    async ({ chat_id, limit }) => {
      await inbox.refresh();
      return told(inbox.messages(chat_id, limit));
    },
  );

  server.registerTool(
    'send_message',
    {
      description: 'Sends a message to a chat.',
      inputSchema: z.object({
        chat_id: ChatId,
        text: z.string().min(1).max(4096),
        reply_to: MessageId.optional().describe('The id of the message that this one answers'),
      }),
      annotations: writes,
    },
    async ({ chat_id, text, reply_to }) => {
      // Without reply_to this is undefined, and spreading undefined adds no field to the request.
      const answered = reply_to && { reply_parameters: { message_id: reply_to } };
      const sent = await call('sendMessage', { chat_id, text, ...answered }, Message);
      inbox.keep(sent); // a bot is not told of its own messages
      return told({ sent: sent.message_id });
    },
  );

  server.registerTool(
    'add_reaction',
    {
      description: "Sets the bot's reaction to a message.",
      inputSchema: z.object({ chat_id: ChatId, message_id: MessageId, emoji: z.string().min(1).max(16) }),
      annotations: writes,
    },
    async ({ chat_id, message_id, emoji }) => {
      // Telegram takes the full list of the bot's reactions, so this single entry replaces one set
      // earlier.
      const reaction = [{ type: 'emoji', emoji }];
      await call('setMessageReaction', { chat_id, message_id, reaction }, z.unknown());
      return told({ added: emoji });
    },
  );
  return server;
}

await runBot({ service: 'Telegram', variable: 'TELEGRAM_BOT_TOKEN', form: /^\d+:[\w-]+$/ }, signIn);
