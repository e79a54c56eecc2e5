// How each of the application's own connector programs runs: it signs its bot in, then offers the bot's tools to whoever
// started it.
import type { McpServer } from '@modelcontextprotocol/server';
import { serveStdio } from '@modelcontextprotocol/server/stdio';

interface BotToken {
  readonly service: string;
  /** The environment variable that holds it. */
  readonly variable: string;
  readonly form: RegExp;
}

/** A bot that cannot sign in offers nothing: its last words say why, and its connector is not taken for connected. */
export async function runBot(token: BotToken, signIn: (token: string) => Promise<() => McpServer>): Promise<void> {
  try {
    serveStdio(await signIn(readToken(token)));
  } catch (error) {
    console.error(error instanceof Error ? error.message : String(error));
    process.exitCode = 1;
  }
}

function readToken({ service, variable, form }: BotToken): string {
  const token = process.env[variable]?.trim();
  if (!token) throw new Error(`${variable} is not set.`);
  if (!form.test(token)) throw new Error(`The bot token is not one of ${service}'s. Copy it once more.`);
  return token;
}

/** What a tool does, by which agents get it and people are asked. */
export const reads = { readOnlyHint: true };
export const writes = { readOnlyHint: false, destructiveHint: false };

export const told = (answer: unknown) => ({ content: [{ type: 'text' as const, text: JSON.stringify(answer) }] });
