import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type AgentRun, type EngineClient, isObject } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { READING_LIST } from '../../sample-plugins.ts';
import { type ConnectorServer, startConnectorServer } from '../../stand-ins/connector-server.ts';
import { type ModelServer, startModelServer } from '../../stand-ins/model-server.ts';
import { lastOf } from '../last-of.ts';
import { Computer } from './computer.ts';
import type { Deed } from './deeds.ts';

const PLUGIN = 'reading-list';
const PROGRAM = 'reading-time';
const MANNERS: Readonly<Record<string, ConnectorServer['manner']>> = {
  good: 'good',
  waits: 'waits',
  cuts: 'cuts',
  babbles: { says: 'Busy, busy' },
};
/** What an agent says is written this soon, and as much later as a busy machine is late. */
const UNWRITTEN_MS = 2000;
/** An engine that is told to end hears no more of what is on its way to it. */
const UNDERWAY_MS = 500;
/** The tool of each, and the name of what it is told. */
const TOOLS = { shed: ['shed__work', 'what'], plugin: ['reading_time__reading_time', 'text'] } as const;
type Place = keyof typeof TOOLS;

/** Lives through the deeds in a folder of its own, and answers what is wrong once all is at rest. */
export async function live(deeds: readonly Deed[]): Promise<string[]> {
  const workshop = await Workshop.open();
  try {
    for (const deed of deeds) await workshop.happen(deed);
    return await workshop.faultsAtRest();
  } finally {
    await workshop.close();
  }
}

interface Said {
  readonly text: string;
  readonly at: number;
}

/** An agent and its tasks use a connector's server and a plugin, either of which may fail or go at any moment. */
class Workshop {
  readonly #folder = mkdtempSync(join(tmpdir(), 'corvelane-tools-'));
  readonly #source = join(this.#folder, PLUGIN);
  readonly #computer: Computer;
  readonly #server: ConnectorServer;
  readonly #models: ModelServer;
  readonly #faults = new Set<string>();
  /** What windows wait for. */
  readonly #waiting = new Map<Promise<unknown>, string>();
  /** What the model has said, and when. */
  readonly #said: Said[];
  /** When the engine may have missed what was said. */
  readonly #ends: { from: number; to: number }[] = [];
  readonly #threads: (string | undefined)[] = [undefined, undefined];
  #lookingWith: EngineClient | null = null;
  #seen = 0;
  #count = 0;
  #isUp = true;

  private constructor(server: ConnectorServer, models: ModelServer, said: Said[]) {
    this.#said = said;
    this.#server = server;
    this.#models = models;
    this.#computer = new Computer(join(this.#folder, 'Acme'), models.baseUrl);
  }

  static async open(): Promise<Workshop> {
    const said: Said[] = [];
    const models = startModelServer({
      otherwise({ lastText }) {
        const [, place, id] = /Use the (\w+) for (\w+)\./.exec(lastText) ?? [];
        if (!id) {
          said.push({ text: `Answer ${said.length}.`, at: Date.now() });
          return { text: said.at(-1)!.text };
        }
        const [name, told] = TOOLS[place as Place];
        return { calls: [{ name, id, input: { [told]: id } }] };
      },
    });
    const workshop = new Workshop(await startConnectorServer(), await models, said);
    await workshop.#begin();
    return workshop;
  }

  async #begin(): Promise<void> {
    cpSync(READING_LIST, this.#source, { recursive: true });
    // By its name the programs of this folder are found.
    const program = `${PROGRAM}-${this.#folder.slice(-6)}`;
    renameSync(join(this.#source, `connectors/${PROGRAM}.mjs`), join(this.#source, `connectors/${program}.mjs`));
    // As many do, it goes on when nobody speaks with it any more.
    appendFileSync(join(this.#source, `connectors/${program}.mjs`), 'setInterval(() => {}, 1000);');
    const facts = join(this.#source, `connectors/${PROGRAM}.json`);
    writeFileSync(facts, readFileSync(facts, 'utf8').replace(`${PROGRAM}.mjs`, `${program}.mjs`));
    await this.#computer.start();
    const ask = this.#computer.ask!;
    const { ids } = await ask['connector.create']({ custom: { name: 'Shed', url: `${this.#server.origin}/mcp` } });
    const tools = [{ name: 'work', permission: 'allow' as const }];
    await ask['connector.update']({ id: ids[0]!, patch: { tools } });
    await this.#install();
    await lastOf(() => this.#unreached(ask));
    mkdirSync(this.#computer.file('Data/Reading'));
  }

  async close(): Promise<void> {
    await this.#computer.end('kill');
    await Promise.all([this.#server.close(), this.#models.close()]);
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }

  async happen(deed: Deed): Promise<void> {
    const [kind = '', how = ''] = deed.split(' ');
    const { ask } = this.#computer;
    if (kind === 'pass') await pause(Number(how));
    else if (kind === 'start') await this.#computer.start();
    else if (kind === 'server') await this.#serverIs(how);
    else if (kind === 'book') this.#addBook();
    else if (!ask) return;
    else if (kind === 'kill' || kind === 'quit') {
      const from = Date.now() - (kind === 'kill' ? UNWRITTEN_MS : UNDERWAY_MS);
      await this.#computer.end(kind);
      this.#ends.push({ from, to: Date.now() });
    } else if (kind === 'ask') this.#talk(ask, how as Place);
    else if (kind === 'task') this.#giveTask(ask, how as Place);
    else if (kind === 'stop') this.#wait('a run to be cancelled', this.#stopOne(ask));
    else if (kind === 'look') this.#wait('a view', this.#look(ask));
    else await this.#pluginIs(ask, how);
  }

  /** Notes that somebody waits, until there is an answer, be it a refusal that says why, or no engine any more. */
  #wait<T>(what: string, answer: Promise<T>): void {
    const { engine } = this.#computer;
    const refused = (error: Error): void => {
      if (!error.message) this.#faults.add(`${what} was refused without a word`);
    };
    const settled = Promise.race([answer.then(() => undefined, refused), engine?.child.ended]);
    this.#waiting.set(settled, what);
    void settled.then(() => this.#waiting.delete(settled));
  }

  #prompt = (place: Place): string => `Use the ${place} for w${++this.#count}.`;

  #talk(ask: EngineClient, place: Place): void {
    const at = this.#count % 2;
    const threadId = this.#threads[at];
    const asked = { agentId: ASSISTANT_ID, prompt: this.#prompt(place) };
    const turn = async (): Promise<void> => {
      const { run } = await ask['agent.run']({
        ...asked,
        ...(threadId ? { threadId } : { modelRef: 'openai:gpt-6-luna' }),
      });
      this.#threads[at] ??= run.threadId;
    };
    this.#wait(asked.prompt, turn());
  }

  #giveTask(ask: EngineClient, place: Place): void {
    const prompt = this.#prompt(place);
    const work = { name: `Job ${this.#count}`, agent: ASSISTANT_ID, prompt, on: [], fireNow: true };
    this.#wait(`the task "${prompt}"`, ask['task.create'](work));
  }

  async #stopOne(ask: EngineClient): Promise<void> {
    const { runs } = await ask['run.list']({});
    const running = runs.find(({ status }) => status === 'running');
    if (running) await ask['run.cancel']({ id: running.id });
  }

  /** As the plugin's view does when somebody opens it. */
  async #look(ask: EngineClient): Promise<void> {
    if (this.#lookingWith === ask) return;
    this.#lookingWith = ask;
    await this.#lookOnce(ask).finally(() => (this.#lookingWith = null));
  }
  async #lookOnce(ask: EngineClient): Promise<void> {
    await ask['plugins.viewSource']({ pluginId: PLUGIN, viewId: 'shelf' });
    const call = (exportName: string, args?: number[]) =>
      ask['plugins.invokeExport']({ pluginId: PLUGIN, exportName, ...(args && { args }) });
    const { value } = await call('shelf');
    const seen = isObject(value) ? Number(value['seen']) : Number.NaN;
    if (!(seen >= this.#seen)) this.#faults.add(`the view had seen ${this.#seen} books, and knows of ${seen}`);
    const now = ++this.#count;
    await call('markSeen', [now]);
    this.#seen = now;
  }

  async #serverIs(how: string): Promise<void> {
    if (how === 'falls' && this.#isUp) await this.#server.fall();
    else if (how !== 'falls' && !this.#isUp) await this.#server.rise();
    this.#isUp = how !== 'falls';
    if (how === 'forgets') this.#server.forget();
    else if (how !== 'falls') this.#server.manner = MANNERS[how]!;
  }

  #addBook(): void {
    writeFileSync(this.#computer.file(`Data/Reading/Book ${++this.#count}.md`), '# A book\n');
  }

  async #install(): Promise<void> {
    const ask = this.#computer.ask!;
    const { id } = await ask['plugin.importPreview']({ source: `local:${this.#source}` });
    await ask['plugin.import']({ id, pluginIds: [PLUGIN] });
    await this.#computer.allow(PLUGIN);
  }

  async #pluginIs(ask: EngineClient, how: string): Promise<void> {
    const pluginId = PLUGIN;
    if (how === 'off') await this.#computer.decide('plugin.setDisabled', { pluginId, disabled: true });
    if (how === 'removed') {
      await ask['plugins.remove']({ id: PLUGIN, deleteData: false });
      await this.#computer.decide('plugin.revoke', { pluginId });
    }
    if (how === 'away') rmSync(this.#computer.file(`.corvelane/plugins/${PLUGIN}`), { recursive: true, force: true });
    if (how === 'changes') writeFileSync(join(this.#source, 'CHANGES.md'), `Change ${++this.#count}`);
    if (how === 'changes' || how === 'on') {
      await this.#computer.decide('plugin.setDisabled', { pluginId, disabled: false });
      await this.#install();
    }
  }

  /** Mends all, lets everybody finish, tries once more whether everything works, and looks at what is left of it all. */
  async faultsAtRest(): Promise<string[]> {
    await this.#serverIs('good');
    await this.#computer.start();
    const ask = this.#computer.ask!;
    await this.#pluginIs(ask, 'on');
    const unreached = await lastOf(() => this.#unreached(ask));
    if (unreached.length > 0) return unreached;
    // A conversation keeps the connectors that there were at its beginning.
    this.#threads.fill(undefined);
    for (const place of ['shed', 'plugin'] as const) this.#talk(ask, place);
    const lastWords = this.#count;
    // A plugin watches from when somebody has first used it.
    await this.#lookOnce(ask);
    this.#addBook();
    const faults = await lastOf(async () => [
      ...Array.from(this.#waiting.values(), (what) => `nobody answers: ${what}`),
      ...(await this.#unfinished(ask)),
      ...this.#unlisted(),
    ]);
    faults.push(...this.#faults, ...this.#repeated(), ...(await this.#untold(ask, lastWords)));
    if (this.#programs() > 1) faults.push(`${this.#programs()} programs of one connector`);
    await this.#computer.end('quit');
    return [...faults, ...(await lastOf(async () => (this.#programs() > 0 ? ['a program was left over'] : [])))];
  }

  async #unreached(ask: EngineClient): Promise<string[]> {
    const { connectors } = await ask['connector.list']({});
    const tests = connectors.map(async ({ name, connector }) => {
      const { ok, error } = await ask['connector.test']({ id: connector!.id });
      return ok ? [] : [`${name} cannot be used: ${error}`];
    });
    return connectors.length < 2 ? ['a connector is missing'] : (await Promise.all(tests)).flat();
  }

  async #unfinished(ask: EngineClient): Promise<string[]> {
    const [{ runs }, { occurrences }] = await Promise.all([
      ask['run.list']({ limit: 100 }),
      ask['occurrence.list']({}),
    ]);
    return [
      ...runs.filter(({ status }) => status === 'running').map(({ title }) => `it runs and runs: ${title}`),
      ...occurrences.filter(({ status }) => status === 'running').map(({ taskId }) => `${taskId} never ends`),
    ];
  }

  /** The plugin keeps a list of what is in the folder that it watches. */
  #unlisted(): string[] {
    const books = readdirSync(this.#computer.file('Data/Reading')).map((name) => name.slice(0, -'.md'.length));
    const path = this.#computer.file('Data/Reading list.md');
    const list = existsSync(path) ? readFileSync(path, 'utf8') : '';
    return books.filter((book) => !list.includes(`[[${book}]]`)).map((book) => `${book} is not on the plugin's list`);
  }

  #repeated(): string[] {
    const { done } = this.#server;
    return [...new Set(done.filter((what, at) => done.indexOf(what) !== at))].map((what) => `${what} was done twice`);
  }

  /** What a conversation does not say, though it was said or done, and what failed without a word about it. */
  async #untold(ask: EngineClient, last: number): Promise<string[]> {
    const { threads } = await ask['thread.list']({ limit: 100 });
    const all = await Promise.all(threads.map(({ id }) => ask['thread.get']({ id })));
    const everything = JSON.stringify(all);
    const mayBeGone = ({ at }: Said): boolean => this.#ends.some(({ from, to }) => from < at && at < to);
    const faults = this.#said
      .filter((said) => !everything.includes(said.text) && !mayBeGone(said))
      .map(({ text }) => `"${text}" was said, and stands in no conversation`);
    const isSilent = ({ status, errorMessage }: AgentRun): boolean => status === 'failed' && !errorMessage;
    faults.push(...all.flatMap(({ runs }) => runs.filter(isSilent).map(({ title }) => `failed, untold: ${title}`)));
    for (const [at, [name]] of [TOOLS.shed, TOOLS.plugin].entries()) {
      const call = `"type":"tool-${name}","toolCallId":"w${last - 1 + at}"`;
      const [, end = ''] = everything.split(call);
      if (!/^,"state":"output-available".{0,80}"output":\{"content"/.test(end))
        faults.push(`${name} does not work in the end: ${end.slice(0, 200)}`);
    }
    return faults;
  }

  #programs(): number {
    const program = `${PROGRAM}-${this.#folder.slice(-6)}.mjs`;
    try {
      return execFileSync('pgrep', ['-f', program], { encoding: 'utf8' }).trim().split('\n').length;
    } catch {
      return 0;
    }
  }
}
