// What a file says as far as this conversation goes: its own waiting proposal counts before what is on disk.
import {
  errorCode,
  FILE_NOT_FOUND,
  isPagePath,
  NO_TEXT,
  type Checkpoint,
  type EngineClient,
} from '@corvelane/protocol';
import { decodeText } from '@corvelane/storage';
import { draftRunsOf, type ToolContext } from '../context.ts';
import { isArtifactPath } from '../reach/access.ts';
import { proposes } from '../reach/review.ts';

type Read = (engine: EngineClient, path: string) => Promise<string>;

const TRUNCATED = '\n\n…[truncated]';

/** Whether a text shown to an agent lacks the end of its file. */
export const isTruncated = (text: string): boolean => text.endsWith(TRUNCATED);

/** A file's text for reading. The engine cuts the longest ones. */
const liveText: Read = async (engine, path) => {
  if (isPagePath(path)) return (await engine['page.read']({ path })).markdown;
  if (isArtifactPath(path)) return (await engine['artifact.read']({ path })).html;
  const { text, truncated } = await extract(engine, path);
  return truncated ? text + TRUNCATED : text;
};

async function extract(engine: EngineClient, path: string) {
  try {
    return await engine['file.extract']({ path });
  } catch (error) {
    throw errorCode(error) === 'EISDIR' ? new Error(`${path} is a folder. list_files shows what is in it.`) : error;
  }
}

/** Working on longer texts would keep everybody else waiting. */
const MAX_CHARS = 10_000_000;
const tooLong = (path: string): Error => new Error(`${path} is too long for this tool. Write to another name instead.`);

/** A file's exact text, which a change can build on. */
export const exactText: Read = async (engine, path) => {
  const text = isPagePath(path) ? await liveText(engine, path) : await fileText(engine, path);
  if (text.length > MAX_CHARS) throw tooLong(path);
  return text;
};

async function fileText(engine: EngineClient, path: string): Promise<string> {
  const { kind, text, truncated } = await extract(engine, path);
  if (kind === 'docx' || kind === 'spreadsheet' || kind === 'pdf') {
    if (truncated) throw tooLong(path);
    return text;
  }
  // The text to read may lack its end, and the mark that some programs need at the start.
  return decodeText((await engine['file.read']({ path })).bytes);
}

type Intents = readonly Checkpoint['intent'][];

async function waitingText(context: ToolContext, path: string, intents: Intents): Promise<string | undefined> {
  const { checkpoints } = await context.engine['checkpoint.list']({ path, status: 'pending' });
  const own = draftRunsOf(context);
  return checkpoints.find(({ intent, runId = '' }) => intents.includes(intent) && own.includes(runId))?.after;
}

/** What the turn sees of a path. */
export async function draftText(context: ToolContext, path: string, read: Read = liveText): Promise<string> {
  const waiting = proposes(context, path) ? await waitingText(context, path, ['write', 'delete']) : undefined;
  return waiting ?? read(context.engine, path);
}

interface WriteBase {
  readonly propose: boolean;
  /** The text that a write replaces; absent where there is none. */
  readonly text?: string | undefined;
}

export async function writeBase(context: ToolContext, path: string): Promise<WriteBase> {
  const live = await exactText(context.engine, path).catch(absentText);
  const propose = proposes(context, path, live !== undefined);
  return { propose, text: (propose ? await waitingText(context, path, ['write']) : undefined) ?? live };
}

function absentText(error: unknown): undefined {
  if (![FILE_NOT_FOUND, NO_TEXT].includes(errorCode(error) ?? '')) throw error;
}
