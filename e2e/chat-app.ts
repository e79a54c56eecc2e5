/*
 * Prepares a throwaway folder with user data and a sample workspace, starts a scripted model
 * server and opens the application on both. The order matters: the server comes first because its
 * address goes into the user data, and the files have to lie there before the application reads
 * them. Agents and conversations are written straight to disk, in the form in which the workspace
 * holds them. The caller gets the running application with the server beside it, and one close
 * that ends both and removes the folder.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentRun, ThreadMessage } from '@corvelane/protocol';
import { openApp, type RunningApp } from './running-app.ts';
import { writeSampleWorkspace } from './sample-workspace.ts';
import { type ModelServer, type Reply, startModelServer } from './stand-ins/model-server.ts';

const AGENTS = [
  { name: 'Scout', id: 'agt_scout', role: 'Finds things out', icon: 'compass', color: '#ea580c' },
  { name: 'Quill', id: 'agt_quill', role: 'Writes', icon: 'feather', color: '#2563eb' },
  { name: 'Tally', id: 'agt_tally', role: 'Counts', icon: 'calculator', color: '#7c3aed' },
];

/** A conversation as it lies in the workspace. */
export interface RecordedThread {
  id: string;
  agentId: string;
  title: string;
  messages: readonly ThreadMessage[];
  runs?: readonly (Partial<AgentRun> & Pick<AgentRun, 'id'>)[];
}

export interface ChatApp extends RunningApp {
  readonly models: ModelServer;
}

interface ChatAppOptions {
  threads?: readonly RecordedThread[];
  replies?: readonly Reply[];
  ui?: Readonly<Record<string, unknown>>;
  env?: NodeJS.ProcessEnv;
}

/** The application with two agents, recorded conversations, and a scripted model that answers. */
export async function openChatApp({ threads = [], replies = [], ui, env }: ChatAppOptions = {}): Promise<ChatApp> {
  const models = await startModelServer({ replies });
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-chat-'));
  const [userData, workspace] = [join(folder, 'user-data'), join(folder, 'Acme')];
  mkdirSync(userData);
  // What the caller passes as ui comes last and can therefore replace the agent that is preset
  // here.
  writeSampleWorkspace(workspace, { lastChatAgentId: 'agt_scout', ...ui });
  writeFileSync(join(userData, 'app.json'), JSON.stringify({ onboarding: { completedAt: '2026-01-01T00:00:00Z' } }));
  writeFileSync(join(userData, 'provider-urls.json'), JSON.stringify({ openai: models.baseUrl }));
  mkdirSync(join(workspace, 'Team/Agents'), { recursive: true });
  // The name becomes the file name and stays out of the front matter, which gets lines such as
  // role: "Writes".
  for (const { name, ...facts } of AGENTS) {
    const lines = Object.entries(facts).map(([key, value]) => `${key}: "${value}"`);
    writeFileSync(join(workspace, `Team/Agents/${name}.md`), `---\n${lines.join('\n')}\n---\nBe brief.\n`);
  }
  for (const thread of threads) writeThread(workspace, thread);

  // Serves the closing as well as a start that fails, so neither leaves a server or a folder
  // behind.
  const end = async (): Promise<void> => {
    await models.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  };
  try {
    // The key stands after the caller's variables, so a real one cannot slip in by that way.
    const app = await openApp({ folder, env: { ...env, OPENAI_API_KEY: 'scripted' } });
    const close = async (): Promise<void> => {
      await app.close();
      await end();
    };
    // close has to follow the spread, or the application's own would win and the server would go
    // on running.
    return { ...app, models, close };
  } catch (error) {
    await end();
    throw error;
  }
}

function writeThread(workspace: string, { id, agentId, title, messages, runs = [] }: RecordedThread): void {
  const folder = join(workspace, '.corvelane/threads', id);
  mkdirSync(join(folder, 'runs'), { recursive: true });
  const lines = messages.map((message) => `${JSON.stringify({ messageVersion: 1, ...message })}\n`);
  // Takes the time of the last message, or the present if there is none, and uses it for the runs
  // too. A run that brings its own times or status overrides these below.
  const at = messages.at(-1)?.metadata?.at ?? new Date().toISOString();
  const meta = { metaVersion: 5, id, agentId, title, createdAt: at, updatedAt: at, runCount: runs.length };
  writeFileSync(join(folder, 'messages.jsonl'), lines.join(''));
  writeFileSync(join(folder, 'meta.json'), JSON.stringify(meta));
  for (const run of runs) {
    const ended = { status: 'succeeded', trigger: 'chat', agentId, threadId: id, startedAt: at, endedAt: at };
    writeFileSync(join(folder, 'runs', `${run.id}.json`), JSON.stringify({ runVersion: 1, ...ended, ...run }));
  }
}

/** What this device keeps of forms that are not saved. */
export function keptForms({ workspace }: ChatApp): string {
  // The user data lies beside the workspace, hence the step up. The folder has to exist, since
  // reading a missing one throws.
  const folder = join(workspace, '../user-data/kept-texts');
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8')).join();
}
