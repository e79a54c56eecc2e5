// What the stand-in program does, and what it tells of it. Both lie in files beside it, since a program is started
// without any variable that could steer it.
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SessionNotification, StopReason, ToolCallUpdate } from '@agentclientprotocol/sdk';

export type ProgramName = 'claude-agent' | 'codex' | 'grok-build';

interface Failure {
  code: number;
  message: string;
  data?: unknown;
}

/** One thing that it does in a turn. */
export type Step =
  | { say: string }
  /** Any update, as it goes over the wire. */
  | { update: SessionNotification['update'] }
  /** Calls a tool that it was offered; "<server>.<tool>" for another server than the workspace's. */
  | { call: string; with?: object }
  /** Asks for permission for something of its own. */
  | { ask: Partial<ToolCallUpdate>; offers?: ('allow_once' | 'allow_always' | 'reject_once' | 'reject_always')[] }
  | { read: string; line?: number; limit?: number }
  | { write: string }
  /** Writes to its error output. "$TOKEN" stands for the header that it was given. */
  | { complain: string }
  /** Starts a program of its own that ignores being told to end. */
  | { spawn: true }
  /** Until it is cancelled, or for ever. */
  | { wait: 'cancel' | 'ever' }
  | { exit: number }
  | { fail: Failure }
  | { end: StopReason; usage?: object; meta?: Record<string, unknown> };

export interface Turn {
  /** Answers every prompt that matches. Turns without it answer one prompt each, in their order. */
  to?: string;
  does: Step[];
}

export interface Scenario {
  /** What "--version" prints. */
  version?: string;
  /** It says nothing, or ends, where it should answer the first request. */
  initialize?: 'silent' | 'exit';
  /** Laid over its capabilities. */
  capabilities?: Record<string, unknown>;
  /** Refuses every session. */
  noSession?: Failure;
  /** Knows no earlier session any more. */
  forgets?: boolean;
  ignoresTerm?: boolean;
  turns?: Turn[];
  /** What "/usage" and the app server tell of the plan. */
  usageReport?: string;
  rateLimits?: unknown;
  /** How its sign-in goes: it asks for a code, ends at once, never, or in good order when it is told to. */
  signIn?: 'asks' | 'at once' | 'never ends' | 'obeys';
  /** Answers no command. */
  silent?: boolean;
}

export const FILES = {
  scenario: 'scenario.json',
  told: 'told.jsonl',
  sessions: 'sessions.json',
  /** How many turns of the scenario have been played. */
  played: 'played.json',
  signedIn: 'signed-in',
} as const;

export function readJson<T>(folder: string, file: string, fallback: T): T {
  try {
    return JSON.parse(readFileSync(join(folder, file), 'utf8')) as T;
  } catch {
    return fallback;
  }
}

export const writeJson = (folder: string, file: string, value: unknown): void =>
  writeFileSync(join(folder, file), JSON.stringify(value));

/** One line for the test to read. */
export const tell = (folder: string, what: string, detail: unknown): void =>
  appendFileSync(join(folder, FILES.told), `${JSON.stringify({ what, detail })}\n`);
