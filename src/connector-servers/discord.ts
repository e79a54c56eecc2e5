// Lets agents read and write in the Discord servers that the person's bot was invited to.
import { McpServer } from '@modelcontextprotocol/server';
import { z } from 'zod';
import { reads, runBot, told, writes } from './bot-program.ts';
import { askService, type ServiceApi, ServiceRefusal, type ServiceRequest } from './service-api.ts';

const PUBLIC_THREAD = 11;
const CATEGORY = 4;
const KINDS: Readonly<Record<number, string>> = {
  0: 'text',
  2: 'voice',
  5: 'announcements',
  10: 'thread',
  [PUBLIC_THREAD]: 'thread',
  12: 'private thread',
  13: 'stage',
  15: 'forum',
  16: 'media',
};

const Named = z.object({ id: z.string(), name: z.string() });
const User = z.object({ username: z.string(), global_name: z.string().nullish() });
const Channel = Named.extend({
  type: z.number(),
  topic: z.string().nullish(),
  parent_id: z.string().nullish(),
  position: z.number().default(0),
});
type Channel = z.infer<typeof Channel>;
const Message = z.object({
  id: z.string(),
  timestamp: z.string(),
  author: User,
  content: z.string(),
  embeds: z.array(z.object({ title: z.string().optional(), description: z.string().optional() })).default([]),
  attachments: z.array(z.object({ filename: z.string(), url: z.string() })).default([]),
  message_reference: z.object({ message_id: z.string().optional() }).nullish(),
  thread: z.object({ id: z.string() }).nullish(),
});

const Id = z.string().regex(/^\d{1,20}$/, 'must be an id, as list_servers and list_channels give it');

const discord = (token: string): ServiceApi => ({
  name: 'Discord',
  address: 'https://discord.com/api/v10',
  headers: { Authorization: `Bot ${token}`, 'User-Agent': 'DiscordBot (Corvelane, 1)' },
  Refusal: z.object({ message: z.string(), retry_after: z.number().optional() }).transform((said) => ({
    reason: said.message,
    wait: said.retry_after,
  })),
});

async function signIn(token: string): Promise<() => McpServer> {
  const api = discord(token);
  const bot = await askService(api, { path: '/users/@me' }, User).catch((error: unknown) => {
    const isUnknown = error instanceof ServiceRefusal && error.status === 401;
    throw isUnknown ? new Error('Discord does not accept the bot token.') : error;
  });
  return () => tools(api, bot.username);
}

function tools(api: ServiceApi, botName: string): McpServer {
  const ask = <Schema extends z.ZodType>(request: ServiceRequest, schema: Schema) => askService(api, request, schema);
  const server = new McpServer(
    { name: 'discord', version: '1.0.0' },
    { instructions: `You act in Discord as the bot ${botName}, in the servers that it was invited to.` },
  );

  server.registerTool(
    'list_servers',
    { description: 'Lists the Discord servers that the bot is in.', annotations: reads },
    async () => told(await ask({ path: '/users/@me/guilds' }, z.array(Named))),
  );

  server.registerTool(
    'list_channels',
    {
      description:
        'Lists the channels of a Discord server and its active threads. Threads are read and written like channels.',
      inputSchema: z.object({ server_id: Id }),
      annotations: reads,
    },
    async ({ server_id }) => {
      const [channels, { threads }] = await Promise.all([
        ask({ path: `/guilds/${server_id}/channels` }, z.array(Channel)),
        ask({ path: `/guilds/${server_id}/threads/active` }, z.object({ threads: z.array(Channel) })),
      ]);
      const names = new Map(channels.map(({ id, name }) => [id, name]));
      return told(
        [...channels.toSorted((a, b) => a.position - b.position), ...threads]
          .filter(({ type }) => type !== CATEGORY)
          .map((channel) => listed(channel, names)),
      );
    },
  );

  server.registerTool(
    'read_messages',
    {
      description: 'Reads the latest messages of a channel or thread, oldest first.',
      inputSchema: z.object({
        channel_id: Id,
        limit: z.int().min(1).max(100).default(50),
        before: Id.optional().describe('Only messages before the one with this id'),
      }),
      annotations: reads,
    },
    async ({ channel_id, limit, before }) => {
      const query = new URLSearchParams({ limit: String(limit), ...(before && { before }) });
      const messages = await ask({ path: `/channels/${channel_id}/messages?${query.toString()}` }, z.array(Message));
      return told(messages.toReversed().map(readable));
    },
  );

  server.registerTool(
    'send_message',
    {
      description: 'Sends a message to a channel or thread.',
      inputSchema: z.object({
        channel_id: Id,
        text: z.string().min(1).max(2000),
        reply_to: Id.optional().describe('The id of the message that this one answers'),
      }),
      annotations: writes,
    },
    async ({ channel_id, text, reply_to }) => {
      const body = {
        content: text,
        allowed_mentions: { parse: ['users'], replied_user: true }, // never everyone at once
        ...(reply_to && { message_reference: { message_id: reply_to } }),
      };
      const sent = await ask({ method: 'POST', path: `/channels/${channel_id}/messages`, body }, Message);
      return told({ sent: sent.id });
    },
  );

  server.registerTool(
    'create_thread',
    {
      description: 'Starts a public thread in a channel, from one of its messages if one is named.',
      inputSchema: z.object({ channel_id: Id, name: z.string().min(1).max(100), message_id: Id.optional() }),
      annotations: writes,
    },
    async ({ channel_id, name, message_id }) => {
      const from = message_id ? `/messages/${message_id}` : '';
      const body = message_id ? { name } : { name, type: PUBLIC_THREAD };
      return told(await ask({ method: 'POST', path: `/channels/${channel_id}${from}/threads`, body }, Named));
    },
  );

  server.registerTool(
    'add_reaction',
    {
      description: "Adds the bot's reaction to a message.",
      inputSchema: z.object({
        channel_id: Id,
        message_id: Id,
        emoji: z
          .string()
          .regex(/^[^./\\]+$/)
          .describe("An emoji, or name:id for one of the server's own"),
      }),
      annotations: writes,
    },
    async ({ channel_id, message_id, emoji }) => {
      const path = `/channels/${channel_id}/messages/${message_id}/reactions/${encodeURIComponent(emoji)}/@me`;
      await ask({ method: 'PUT', path }, z.unknown());
      return told({ added: emoji });
    },
  );
  return server;
}

const listed = ({ id, name, type, topic, parent_id }: Channel, names: ReadonlyMap<string, string>) => ({
  id,
  name,
  kind: KINDS[type] ?? 'other',
  ...(topic && { topic }),
  ...(parent_id && { in: names.get(parent_id) }),
});

/** Some bots write in embeds alone. */
function readable({ id, timestamp, author, content, embeds, attachments, ...more }: z.infer<typeof Message>) {
  const texts = [content, ...embeds.flatMap(({ title, description }) => [title, description])];
  const answered = more.message_reference?.message_id;
  return {
    id,
    at: timestamp,
    from: author.global_name ?? author.username,
    text: texts.filter(Boolean).join('\n'),
    ...(answered && { reply_to: answered }),
    ...(attachments.length > 0 && { files: attachments.map(({ filename, url }) => ({ name: filename, url })) }),
    ...(more.thread && { thread: more.thread.id }),
  };
}

await runBot({ service: 'Discord', variable: 'DISCORD_TOKEN', form: /^[\w.-]+$/ }, signIn);
