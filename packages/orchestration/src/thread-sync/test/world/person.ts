// One device with a person at it, whose conversations go on without a model: each step is a piece of a turn.
import { ThreadStore } from '@corvelane/agents';
import { sweepReports } from '@corvelane/agents/actions/reports';
import { claimAnswers } from '@corvelane/agents/runtime/calls/claims';
import { waitingCalls } from '@corvelane/agents/runtime/calls/waiting-calls';
import { forRun } from '@corvelane/agents/threads/messages/claims';
import { afterDeath, Killed, killedBefore } from '@corvelane/core/replica/test/lives';
import { type AgentRun, type EngineClient, isObject, type ThreadMessage } from '@corvelane/protocol';
import { cvlAttachmentUrl } from '@corvelane/protocol/model/threads/attachments';
import { Emitter } from '@corvelane/storage';
import { CloudScope } from '@corvelane/storage/cloud/scope';
import type { CloudWorkspace, StandInCloud } from '../../../../../../e2e/stand-ins/cloud/cloud.ts';
import { CloudTurns } from '../../../cloud-turns/cloud-turns.ts';
import { tellsOf, wakesFor } from '../../../scheduler/telling/own-work.ts';
import { unreadIn } from '../../../scheduler/telling/waking.ts';
import { aRun, bind, type Device, openDevice } from '../device.ts';

/** What cannot be taken back: mails that were sent, and agents that were woken by a report. */
interface Effects {
  mail(call: string, by: string): void;
  woken(report: string, by: string): void;
}

export interface Befalls {
  /** The connection breaks at this request, perhaps after the cloud has done what was asked. */
  cut?: number;
  /**
   * Counts only together with a cut: the request is sent, but its answer is thrown away.
   */
  lost?: boolean;
  /** The application is killed before this lasting step. */
  kill?: number;
  /** Before the request of that number. */
  during?: { at: number; happen: () => Promise<void> };
}

/**
 * What is remembered between the beginning of a turn and its end, which are separate steps of a
 * trace.
 */
interface Turn {
  run: AgentRun;
  /** The message that goes on, and the call in it that was answered. */
  extends?: { message: string; call: string };
}

const persona = { id: 'agt_scout' };
/**
 * A step number that no work reaches, for when nothing is to be killed.
 */
const NEVER = Number.MAX_SAFE_INTEGER;

/**
 * A turn is begun by say, answer or tick and stays open until end is called, so that steps of
 * other devices can fall in between. Work that may be refused, cut off or killed is run through
 * befallen, which opens the device again after a death. The person outlives its device: start
 * replaces both the device and the cloud turns.
 */
export class Person {
  readonly name: string;
  readonly #cloud: StandInCloud;
  readonly #workspace: CloudWorkspace;
  readonly #effects: Effects;
  /**
   * Held in memory only, so a close or a death loses the open turns, while their runs stay in the
   * folder as they were last written.
   */
  readonly #going = new Map<string, Turn>();
  device!: Device;
  turns!: CloudTurns;
  isOffline = false;
  isBusy = false;
  /**
   * Goes on counting over restarts, so that a run or message made after one does not get the id of
   * an earlier one.
   */
  #count = 0;

  constructor(name: string, cloud: StandInCloud, workspace: CloudWorkspace, effects: Effects) {
    this.name = name;
    this.#cloud = cloud;
    this.#workspace = workspace;
    this.#effects = effects;
  }

  get store(): ThreadStore {
    return this.device.store;
  }

  async start(root?: string): Promise<void> {
    // Opened without a workspace: a folder that was bound before is still bound, and a new one
    // waits for connect.
    this.device = openDevice(this.#cloud, null, root);
    const { address: api, mara } = this.#cloud;
    this.turns = new CloudTurns({
      scope: new CloudScope({
        session: () => ({ api, cookie: mara.cookie }),
        // Asked anew at each use, because connect and disconnect change the binding while the
        // device is open.
        workspaceId: () => this.device.registry.binding()?.workspaceId ?? null,
      }),
      store: this.store,
      threads: this.device.sync,
      events: new Emitter(),
      client: {} as EngineClient,
      assistantTrusted: async () => false,
      persona: async (id) => ({ id }),
      workspaceModelRef: async () => '',
    });
    // What the cloud has is taken in before runs are looked through for interrupted ones, as at
    // the start of an application.
    await this.device.sync.catchUp();
    await this.store.reconcileInterruptedRuns();
  }

  async restart(): Promise<void> {
    this.close();
    // The closed device is still at hand here, and its root leads to the same folder.
    await this.start(this.device.root);
  }

  close(): void {
    this.#going.clear();
    // The cloud turns use the store and sync of the device, so they are closed before it.
    this.turns.close();
    this.device.close();
  }

  /** Runs work of the application with whatever befalls it, until nothing of it goes on any more. */
  async befallen({ cut, lost, kill, during }: Befalls, work: () => Promise<unknown>): Promise<void> {
    // Counts the requests of the work and of the flush after it. With a cut at 2 that is lost, the
    // first is sent and answered, the second is sent but fails for the caller, and the third and
    // later ones are never sent.
    let asked = 0;
    const request = async (send: () => Promise<Response>): Promise<Response> => {
      const unreachable = (): Error => new TypeError('fetch failed', { cause: new Error('cut off') });
      asked += 1;
      if (this.isOffline) throw unreachable();
      // The other step is played to its end before this request leaves, so the cloud may already
      // have changed when it arrives.
      if (asked === during?.at) await during.happen();
      if (cut === undefined || asked < cut) return send();
      if (asked === cut && lost) await send();
      throw unreachable();
    };
    this.isBusy = true;
    const lived = await killedBefore(
      kill ?? NEVER,
      async () => {
        await quietly(work);
        // Runs even if the work was refused, since it may have queued writes before that.
        await quietly(() => this.device.sync.flush());
      },
      request,
    ).finally(() => (this.isBusy = false));
    if (lived) return;
    // The dead device is closed before the same root is opened again, so that two of them never
    // hold the folder together.
    afterDeath(() => this.close());
    await this.start(this.device.root);
  }

  has = async (id: string): Promise<boolean> => (await this.store.readMeta(id)) !== null;
  isTalking = (id: string): boolean => this.#going.has(id);
  talks = (): string[] => [...this.#going.keys()];

  /**
   * The conversation is marked as busy before the run is written. From then on the sync takes
   * nothing from the cloud into it, until end removes the mark.
   */
  async #begin(id: string, turn: Turn, lineage = {}): Promise<void> {
    this.#going.set(id, turn);
    this.device.turns.add(id);
    await this.store.startRun(turn.run, lineage);
  }

  #newRun = (id: string): AgentRun => aRun(id, `r${this.name}${++this.#count}-${id}`);

  async say(id: string, word: string, { isFile = false, lineage = {} } = {}): Promise<void> {
    if (this.isTalking(id)) return;
    // Comes before the look at waiting calls, so that a question or an answer from another device
    // is known here. While a question waits, nothing is said.
    await this.device.sync.bringUpToDate(id);
    if (waitingCalls(await this.store.readMessages(id)).length > 0) return;
    const run = this.#newRun(id);
    await this.#begin(id, { run }, lineage);
    const parts: unknown[] = [{ type: 'text', text: word }];
    if (isFile) {
      // The file is there before the message that points to it.
      await this.store.writeFile(id, `${word}txt`, Buffer.from(word));
      parts.push({ type: 'file', url: cvlAttachmentUrl(id, `${word}txt`) });
    }
    await this.store.appendMessage(id, { id: `${run.id}-user`, role: 'user', parts, metadata: at(run) });
  }

  async end(id: string, word: string, asks = false): Promise<void> {
    const turn = this.#going.get(id);
    if (!turn) return;
    // Only the turn is forgotten here; the device counts as busy until the end of the run is
    // recorded below.
    this.#going.delete(id);
    const { run } = turn;
    const text = { type: 'text', text: word };
    if (turn.extends) {
      const { message, call } = turn.extends;
      await this.store.changeMessages(id, (held) => {
        // Works on what the transcript holds at this moment, not on what was read when the answer
        // was given, so messages that came since are kept.
        const done = forRun(held, run.id).map((each) =>
          each.id === message ? { ...each, parts: [...each.parts.map((part) => resultOf(part, call)), text] } : each,
        );
        // The message that went on moves to the end: of m1, m2 and m3 with m2 extended, the order
        // becomes m1, m3, m2.
        return [...done.filter((each) => each.id !== message), ...done.filter((each) => each.id === message)];
      });
    } else {
      // Both ids come from the run, so a question can be told apart from those of other runs and
      // its mail counted by the call.
      const call = { type: 'tool-send_mail', toolCallId: `c${run.id}`, input: {}, approval: { id: `a${run.id}` } };
      const parts = asks ? [text, { ...call, state: 'approval-requested' }] : [text];
      const message: ThreadMessage = { id: `${run.id}-agent`, role: 'assistant', parts, metadata: at(run) };
      await this.store.appendMessage(id, message);
    }
    // A run that ends with a question has succeeded too; what waits is the call in its message.
    const ended = { ...run, status: 'succeeded', endedAt: new Date().toISOString() } as const;
    await this.store.writeRun(ended);
    await this.store.recordRunEnd(ended);
    this.device.turns.delete(id);
  }

  async answer(id: string): Promise<void> {
    if (this.isTalking(id)) return;
    await this.device.sync.bringUpToDate(id);
    const messages = await this.store.readMessages(id);
    const [call] = waitingCalls(messages);
    if (!call) return;
    const run = this.#newRun(id);
    const message = messages.find(({ parts }) =>
      parts.some((part) => isObject(part) && part['toolCallId'] === call.toolCallId),
    )!;
    // The run is written before the claim that names it, and without marking a turn, because the
    // claim may still be refused.
    await this.store.startRun(run);
    try {
      await claimAnswers(this.store, { threadId: id, runId: run.id }, [{ ...call, approved: true }]);
    } catch (error) {
      // A refused claim leaves no run that seems to be going, and the error goes on so that no
      // turn begins and no mail is sent.
      await this.store.writeRun({ ...run, status: 'cancelled' });
      throw error;
    }
    await this.#begin(id, { run, extends: { message: message.id, call: call.toolCallId } });
    // Told only once the claim has come through, as a mail cannot be taken back.
    this.#effects.mail(call.toolCallId, this.name);
  }

  async handOff(id: string, word: string): Promise<void> {
    // The child names the last run of its parent as its origin; a conversation without runs has
    // nothing to hand off.
    const parentRunId = (await this.store.readRuns(id)).at(-1)?.id;
    if (parentRunId === undefined || this.isTalking(id)) return;
    const child = `${id}-${word}`;
    await this.say(child, word, { lineage: { parentThreadId: id, parentRunId } });
    await this.end(child, `${word}done`);
  }

  /** Delivers reports, and has them read. */
  async tick(): Promise<void> {
    const metas = await this.store.listThreads();
    // Leaves only the conversations whose reports this device is the one to tell.
    const own = await Promise.all(metas.map(async (meta) => ((await tellsOf(this.store, meta)) ? [meta] : [])));
    await sweepReports(this.store, { children: own.flat(), personas: [], runTurn: async () => undefined });
    for (const { id } of metas) {
      // Asked twice: first of the folder as it is, to spare the cloud a request, and again once it
      // is up to date, since another device may have read the report meanwhile. An open turn or a
      // waiting question means that nothing is owed now.
      const isOwed = async (): Promise<ThreadMessage | undefined> => {
        const [messages, runs] = [await this.store.readMessages(id), await this.store.readRuns(id)];
        if (this.isTalking(id) || waitingCalls(messages).length > 0) return undefined;
        const unread = unreadIn(messages, runs);
        return unread && (await wakesFor(this.store, unread, runs)) ? unread : undefined;
      };
      if (!(await isOwed())) continue;
      await this.device.sync.bringUpToDate(id);
      const unread = await isOwed();
      if (!unread) continue;
      // The woken turn stays open; a later end of this conversation finishes it.
      await this.#begin(id, { run: this.#newRun(id) });
      this.#effects.woken(unread.id, this.name);
    }
  }

  async askCloud(id: string, word: string): Promise<void> {
    if (this.isTalking(id) || !this.device.sync.follows()) return;
    await this.device.sync.pull(id);
    const messages = await this.store.readMessages(id);
    if (waitingCalls(messages).length > 0) return;
    // Set before the message is written and the turn started, so that the conversation already
    // runs in the cloud by then.
    await this.store.setRunsOn(id, { agentId: persona.id, runsOn: 'cloud' });
    const message = {
      id: `m${this.name}${++this.#count}-${id}`,
      role: 'user',
      parts: [{ type: 'text', text: word }],
    } as const;
    // The parts are copied because the constant above makes them a readonly tuple.
    await this.store.appendMessage(id, { ...message, parts: [...message.parts] });
    await this.turns.start({ threadId: id, persona });
  }

  connect = (): void => {
    // A folder that is already bound keeps its binding, and with it its replica id.
    if (!this.device.registry.binding()) bind(this.device.registry, this.#cloud, this.#workspace);
  };
  disconnect = (): void => this.device.registry.unbind();
}

const at = (run: AgentRun): ThreadMessage['metadata'] => ({ runId: run.id, at: new Date().toISOString() });

/**
 * Parts of other calls and plain text pass through unchanged.
 */
const resultOf = (part: unknown, call: string): unknown =>
  isObject(part) && part['toolCallId'] === call ? { ...part, state: 'output-available', output: 'sent' } : part;

/** Whatever the application refuses or cannot reach, the person goes on. */
async function quietly(work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    // A death is not a refusal: it has to get past this point, or the work would go on as if
    // alive.
    if (error instanceof Killed) throw error;
    // Known by their messages alone. If the application words such an error differently, it is
    // thrown on and counts as a failure here.
    const expected =
      /fetch failed|no longer waiting|not arrived|refused|could not be reached|left no record|no longer follows/;
    if (!(error instanceof Error) || !expected.test(error.message)) throw error;
  }
}
