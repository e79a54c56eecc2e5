import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { SessionPool } from '@corvelane/agents/connectors/sessions/session-pool';
import type { Connector } from '@corvelane/protocol';
import { Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { startDiscord, type StandInDiscord } from '../../e2e/stand-ins/discord.ts';
import { startTelegram, type StandInTelegram } from '../../e2e/stand-ins/telegram.ts';
import type { WebService } from '../../e2e/stand-ins/web-service.ts';
import { catalogEntry } from '../renderer/parts/connectors/catalog/connector-catalog.ts';

let service: WebService;
let said: Promise<string>;
afterEach(() => service.close());

/** Starts one of the programs as its connector does. */
async function open(program: string, env: Record<string, string>) {
  const args = [...service.instead, join(import.meta.dirname, program)];
  const transport = new StdioClientTransport({ command: process.execPath, args, env, stderr: 'pipe' });
  said = text(transport.stderr as Readable);
  const client = new Client({ name: 'test', version: '1' });
  onTestFinished(() => client.close());
  await client.connect(transport);
  return {
    client,
    call: async (name: string, input: Record<string, unknown> = {}): Promise<unknown> => {
      const { content, isError } = await client.callTool({ name, arguments: input });
      const [answer] = content as { text: string }[];
      return isError ? answer!.text : JSON.parse(answer!.text);
    },
  };
}

const toolsOf = async (client: Client) =>
  (await client.listTools()).tools.map(({ name, annotations }) => `${name}${annotations?.readOnlyHint ? '' : '!'}`);

test('agents read and write in Discord', async () => {
  const discord: StandInDiscord = (service = await startDiscord());
  const { client, call } = await open('discord.ts', { DISCORD_TOKEN: ` ${discord.token}\n` });
  expect(await toolsOf(client)).toEqual([
    'list_servers',
    'list_channels',
    'read_messages',
    'send_message!',
    'create_thread!',
    'add_reaction!',
  ]);
  expect(client.getInstructions()).toContain('lamp-bot');

  expect(await call('list_servers')).toEqual([{ id: '11', name: 'Lantern makers' }]);
  expect(await call('list_channels', { server_id: '11' })).toEqual([
    { id: '22', name: 'general', kind: 'text' },
    { id: '23', name: 'wicks', kind: 'text', topic: 'Cotton and others', in: 'Making' },
    { id: '24', name: 'Oil', kind: 'thread', in: 'general' },
  ]);
  expect(await call('send_message', { channel_id: '22', text: '@everyone Thanks', reply_to: '32' })).toEqual({
    sent: '33',
  });
  expect(discord.asked.at(-1)!.body).toMatchObject({
    allowed_mentions: { parse: ['users'] },
    message_reference: { message_id: '32' },
  });
  expect(await call('read_messages', { channel_id: '22', limit: 2 })).toEqual([
    { id: '32', at: '2026-05-01T08:05:00Z', from: 'Helper', text: 'Wicks\nFlat cotton.', reply_to: '31' },
    { id: '33', at: '2026-05-01T09:00:00Z', from: 'lamp-bot', text: '@everyone Thanks' },
  ]);
  const thread = { channel_id: '22', name: 'Oil lamps', message_id: '31' };
  expect(await call('create_thread', thread)).toEqual({ id: '25', name: 'Oil lamps' });
  expect(await call('add_reaction', { channel_id: '22', message_id: '31', emoji: '🏮' })).toEqual({ added: '🏮' });

  expect(await call('read_messages', { channel_id: '99' })).toBe('Discord refused this: Missing Access');
  expect(await call('read_messages', { channel_id: '../users/@me' })).toContain('must be an id');
  discord.busy = { times: 2, seconds: 0.01 };
  expect(await call('list_servers')).toHaveLength(1);
  discord.busy = { times: 1, seconds: 40 };
  expect(await call('list_servers')).toBe('Discord was asked too often. Try again in 40 seconds.');
  await discord.close();
  expect(await call('list_servers')).toBe('Discord cannot be reached: nothing answers there.');
});

test('agents read what reached the bot in Telegram, and write there', async () => {
  const telegram: StandInTelegram = (service = await startTelegram());
  const { client, call } = await open('telegram.ts', { TELEGRAM_BOT_TOKEN: telegram.token });
  expect(await toolsOf(client)).toEqual(['list_chats', 'read_messages', 'send_message!', 'add_reaction!']);
  expect(client.getInstructions()).toContain('/setprivacy');

  expect(await call('list_chats')).toEqual([]);
  for (let count = 1; count <= 260; count++) telegram.say(`Message ${count}`);
  telegram.say('Unreadable', { date: 'today' });
  telegram.say('', { text: undefined, caption: 'Mine', photo: [{}], reply_to_message: { message_id: 260 } });
  const chat_id = '-1001';
  const [latest, all] = await Promise.all([
    call('read_messages', { chat_id, limit: 1 }),
    call('read_messages', { chat_id, limit: 200 }),
  ]);
  expect(latest).toEqual([
    { id: 262, at: '2026-05-01T08:04:22.000Z', from: 'Ada Byron', text: 'Mine', reply_to: 260, files: ['photo'] },
  ]);
  expect(all).toHaveLength(200);
  expect(telegram.waiting.length).toBeGreaterThan(50);
  expect(await call('list_chats')).toEqual([{ id: chat_id, name: 'Lantern makers', kind: 'supergroup' }]);

  expect(await call('send_message', { chat_id, text: 'Fine', reply_to: 262 })).toEqual({ sent: 263 });
  expect(await call('add_reaction', { chat_id, message_id: 262, emoji: '👍' })).toEqual({ added: '👍' });
  expect(telegram.sent).toEqual([
    { chat_id, text: 'Fine', reply_parameters: { message_id: 262 } },
    { chat_id, message_id: 262, reaction: [{ type: 'emoji', emoji: '👍' }] },
  ]);
  expect(await call('read_messages', { chat_id, limit: 1 })).toMatchObject([{ id: 263, text: 'Fine' }]);
  expect(await call('send_message', { chat_id: '5', text: 'x' })).toBe(
    'Telegram refused this: Bad Request: chat not found',
  );
  await telegram.close();
  expect(await call('list_chats')).toBe('Telegram cannot be reached: nothing answers there.');
});

test.each([
  ['discord.ts', { DISCORD_TOKEN: 'MTA.other-token.x' }, 'Discord does not accept the bot token.'],
  ['discord.ts', {}, 'DISCORD_TOKEN is not set.'],
  ['telegram.ts', { TELEGRAM_BOT_TOKEN: '123:other-token' }, 'Telegram does not accept the bot token.'],
  ['telegram.ts', { TELEGRAM_BOT_TOKEN: '/../x' }, "The bot token is not one of Telegram's. Copy it once more."],
])('%s with %o ends and says why', async (program, env, reason) => {
  service = await (program === 'discord.ts' ? startDiscord() : startTelegram());
  await expect(open(program, env)).rejects.toThrow();
  expect(await said).toBe(`${reason}\n`);
});

test('the catalog starts them, and a token that is refused is told without it', async () => {
  const discord = await startDiscord();
  service = discord;
  const { name, transport, auth, command, args, env, secrets } = catalogEntry('discord')!;
  const launch = { transport, auth, command, args: [...service.instead, ...args!], env, secrets };
  const connector: Connector = { ...launch, id: 'cnx_a', name, tools: [], notes: '', path: 'Discord.md' };
  let token = discord.token;
  const pool = new SessionPool({
    secrets: {
      get: () => token,
      accessToken: () => undefined,
      origin: () => undefined,
      signedIn: () => false,
      consented: () => true,
    },
    places: { connectorsDir: '', builtInServersDir: import.meta.dirname, nodeExecPath: process.execPath },
    appVersion: '1',
  });
  onTestFinished(() => pool.closeAll());
  expect((await pool.listAll(connector)).defs).toHaveLength(6);
  await pool.invalidate('cnx_a');
  token = 'MTA.other-token.x';
  await expect(pool.listAll(connector)).rejects.toThrow(
    'Discord could not be reached: its program ended: Discord does not accept the bot token.',
  );
});
