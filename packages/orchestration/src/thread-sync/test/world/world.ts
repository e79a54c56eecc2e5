// People at several devices, the cloud between them, and what must hold once everybody has rested.
import { rmSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { waitingCalls } from '@corvelane/agents/runtime/calls/waiting-calls';
import { inAnotherLife } from '@corvelane/core/replica/test/lives';
import { textField, type ThreadMessage } from '@corvelane/protocol';
import type { CloudWorkspace, StandInCloud } from '../../../../../../e2e/stand-ins/cloud/cloud.ts';
import { startCloud } from '../../../../../../e2e/stand-ins/cloud/cloud.ts';
import type { Thread } from '../../../../../../e2e/stand-ins/cloud/threads.ts';
import { type Befalls, Person } from './person.ts';

export const NAMES = ['A', 'B', 'C'] as const;
export type Name = (typeof NAMES)[number];

/**
 * What befalls the person during the deed goes along with the step. Only `during` is declared
 * anew, because here it holds a whole step to play rather than a function to call.
 */
export interface Step extends Omit<Befalls, 'during'> {
  on: Name | 'cloud';
  do: string;
  /** The second of the two conversations. */
  second?: boolean;
  /**
   * The inner step goes through World.happen like any other, so it may be on another person or the
   * cloud and may carry a `during` of its own.
   */
  during?: { at: number; step: Step };
}

/**
 * The limit after which rest gives up and answers false, so a world that keeps changing fails
 * instead of running on.
 */
const MOST_ROUNDS = 14;
/**
 * Finds the marks that World hands out, in text parts only. The dot belongs to the mark: `w7.` and
 * `w7done.` are found, a bare `w7` is not.
 */
const wordsOf = ({ parts }: ThreadMessage): string[] =>
  parts.flatMap((part) =>
    textField(part, 'type') === 'text' ? (textField(part, 'text')?.match(/w\d+\w*\./g) ?? []) : [],
  );
/** A reply goes on behind what came while its question waited. */
const wentOn = ({ parts }: ThreadMessage): boolean =>
  parts.some((part) => textField(part, 'state')?.startsWith('output-'));
/**
 * What two copies of a message must agree on: the id, the words in their order and the state of
 * each part. Other text and the metadata may differ without a fault.
 */
const stateOf = (message: ThreadMessage): unknown => [
  message.id,
  wordsOf(message),
  message.parts.map((part) => textField(part, 'state')),
];

/**
 * Steps change the world through happen, and after a step that took place #note records which
 * words can be found where. Later judge lets everybody rest and holds the records against the
 * cloud: #words for what may not get lost or change places, #deleted for what may not come back.
 * Effects that must happen once are checked while the steps still run, so faults gather in one set
 * from the start. Call begin first and end last, since end removes the folders and closes the
 * cloud.
 */
export class World {
  readonly people: ReadonlyMap<Name, Person>;
  readonly #cloud: StandInCloud;
  /** Everything that any folder or the cloud has ever held is owed to all. */
  readonly #words = new Map<string, { thread: string; message: string; before: string[] }>();
  /**
   * Who sent each mail, by name and in order; #woken keeps the same for wakings.
   */
  readonly #mails = new Map<string, string[]>();
  readonly #woken = new Map<string, string[]>();
  readonly #deleted = new Set<string>();
  /**
   * Lets waiting cloud replies go on. The keys are the conversation and the number of the
   * question, such as `t1-3`, so the prefix `t1-` finds all of one conversation.
   */
  readonly #releases = new Map<string, () => void>();
  readonly #faults = new Set<string>();
  /**
   * One counter for all people and conversations, so a word that turns up twice in a conversation
   * was doubled and not said twice.
   */
  #word = 0;
  #asked = 0;

  private constructor(cloud: StandInCloud, workspace: CloudWorkspace, names: readonly Name[]) {
    this.#cloud = cloud;
    // Each doing is recorded, but a repetition is a fault only if everybody who did it is online
    // at that moment. If A sent a mail and is offline when B sends it too, nothing is noted.
    // `people` is looked up when the effect happens, as it is not yet set while this function is
    // made.
    const once = (kind: string, known: Map<string, string[]>) => (what: string, by: string) => {
      const before = known.get(what) ?? [];
      known.set(what, [...before, by]);
      // Nobody can know what a device does that is out of reach.
      const reachable = [...before, by].every((name) => !this.people.get(name as Name)!.isOffline);
      if (before.length > 0 && reachable) this.#faults.add(`${kind} twice: ${what} by ${[...before, by].join()}`);
    };
    const effects = { mail: once('sent', this.#mails), woken: once('woken', this.#woken) };
    this.people = new Map(names.map((name) => [name, new Person(name, cloud, workspace, effects)]));
  }

  static async begin(names: readonly Name[]): Promise<World> {
    const cloud = await startCloud();
    const world = new World(cloud, await cloud.workspace(), names);
    for (const person of world.people.values()) {
      await person.start();
      person.connect();
    }
    return world;
  }

  /**
   * People stop before their folders are removed, and the waiting replies are let go before the
   * cloud closes. Releasing one that went on long ago does nothing, since a promise settles once.
   */
  async end(): Promise<void> {
    for (const person of this.people.values()) {
      person.close();
      rmSync(person.device.root, { recursive: true, force: true });
    }
    for (const release of this.#releases.values()) release();
    await this.#cloud.close();
  }

  /**
   * Looked up anew at each use, because the cloud may have kept nothing yet; until then it is an
   * empty map.
   */
  get #threads(): Map<string, Thread> {
    return (this.#cloud.state.kept.get(this.#cloud.mara.id)?.threads ?? new Map()) as Map<string, Thread>;
  }
  #next = (): string => `w${++this.#word}.`;

  async happen(step: Step): Promise<void> {
    const id = step.second ? 't2' : 't1';
    if (step.on === 'cloud') await this.#happenThere(step.do, id);
    else {
      const person = this.people.get(step.on);
      // Somebody who is not in this world, or is busy, lets the step pass without effect. That
      // includes an inner step that falls on the person whose own step is still going on.
      if (!person || person.isBusy) return;
      const { during, ...befalls } = step;
      const happen = () => inAnotherLife(() => this.happen(during!.step));
      await person.befallen({ ...befalls, ...(during && { during: { at: during.at, happen } }) }, () =>
        this.#act(person, step.do, id),
      );
      const { registry } = person.device;
      const isOwed = registry
        .pendingThreadWrites()
        .some(({ write }) => write.kind === 'delete' && write.threadId === id);
      // The deed alone does not count, as #act may have declined it. The conversation is owed as
      // deleted once the deletion waits to be sent or the cloud's copy has lost its meta.
      if (step.do === 'delete' && (isOwed || this.#threads.get(id)?.meta === null)) this.#deleted.add(id);
    }
    await this.#note();
  }

  async #act(person: Person, deed: string, id: string): Promise<unknown> {
    const isGone = this.#deleted.has(id);
    // A conversation begins in one place; elsewhere somebody speaks in it once it is shown.
    const isElsewhere = this.#threads.has(id) || (await this.#isHeld(id));
    // With t1 held by A alone, A may speak in it and B may not until it has reached B. If neither
    // the cloud nor any folder has it, whoever speaks begins it. The words are drawn only behind
    // this check, so a refused deed uses up none.
    const speaks = !isGone && ((await person.has(id)) || !isElsewhere);
    switch (deed) {
      case 'say':
      case 'attach':
        return speaks && person.say(id, this.#next(), { isFile: deed === 'attach' });
      case 'end':
      case 'end asking':
        return person.end(id, this.#next(), deed === 'end asking');
      case 'answer':
        return person.answer(id);
      case 'hand off':
        // The word goes without its dot, so wordsOf does not take the bare word for something
        // said. For reports #compare looks for a word followed by `done`.
        return speaks && person.handOff(id, `w${++this.#word}`);
      case 'tick':
        return person.tick();
      case 'ask cloud':
        return speaks && !person.isOffline && this.#askCloud(person, id);
      case 'round':
        return person.device.sync.reconcile();
      case 'open':
        return person.device.sync.bringUpToDate(id);
      case 'delete':
        if (!(await person.has(id)) || person.isTalking(id) || !person.device.sync.follows()) return undefined;
        return person.store.deleteThread(id);
      case 'restart':
        return person.restart();
      case 'offline':
      case 'online':
        person.isOffline = deed === 'offline';
        return undefined;
      case 'disconnect':
        // A deletion that was never sent is not known to anybody.
        for (const { write } of person.device.registry.pendingThreadWrites()) {
          // This must come before the disconnecting, while the waiting writes can still be read.
          // Words that a folder or the cloud still holds are recorded again by the #note that ends
          // the step.
          if (write.kind === 'delete') this.#forget(write.threadId);
        }
        return person.disconnect();
      case 'connect':
        return person.connect();
      default:
        throw new Error(`nobody knows how to ${deed}`);
    }
  }

  async #isHeld(id: string): Promise<boolean> {
    for (const person of this.people.values()) if (await person.has(id)) return true;
    return false;
  }

  #forget(thread: string): void {
    this.#deleted.delete(thread);
    for (const [word, about] of this.#words) if (about.thread === thread) this.#words.delete(word);
  }

  #askCloud(person: Person, id: string): Promise<void> {
    // Raised for each question to the cloud, since judge allows at most that many runs there.
    this.#asked += 1;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#releases.set(`${id}-${this.#asked}`, resolve);
    // Replaces whatever was scripted by one reply that waits for its release and then says a word.
    // That word is drawn before the question's: the reply gets `w4.` and the question `w5.`.
    this.#cloud.state.scripts.splice(0, Infinity, [{ wait: () => promise }, { text: this.#next() }]);
    return person.askCloud(id, this.#next());
  }

  async #happenThere(deed: string, id: string): Promise<void> {
    // Only runs still going on in this conversation are touched. A deleted conversation has no
    // meta and so matches none.
    const runs = [...this.#cloud.state.runs.values()].filter(({ record, thread }) => {
      return record.status === 'running' && (thread.meta as { id: string } | null)?.id === id;
    });
    for (const run of runs) {
      if (deed === 'stream dies') run.stream.leave('silent');
      if (deed !== 'cloud ends') continue;
      // All waits of the conversation are released before the run is awaited, because a run whose
      // reply still waits could not end.
      for (const [key, release] of this.#releases) if (key.startsWith(`${id}-`)) release();
      await run.ended;
    }
  }

  async #note(): Promise<void> {
    const look = (thread: string, messages: readonly ThreadMessage[]): void => {
      for (const [at, message] of messages.entries()) {
        for (const word of wordsOf(message)) {
          // The first sighting counts. A word first seen in the third message m3 keeps m3 as its
          // place and m1 and m2 as what came before, whatever moves later; #compare relies on
          // that.
          if (this.#words.has(word)) continue;
          this.#words.set(word, { thread, message: message.id, before: messages.slice(0, at).map(({ id }) => id) });
        }
      }
    };
    for (const [id, { messages }] of this.#threads) look(id, messages);
    for (const { store } of this.people.values()) {
      for (const id of await store.threadIds()) look(id, await store.readMessages(id));
    }
  }

  /**
   * Everything that could still change, as one string: the cloud's conversations and, for each
   * folder, the number of unsent writes with its messages, meta and runs. Promise.all keeps the
   * order of people, so equal worlds give equal strings.
   */
  async #digest(): Promise<string> {
    const folders = Array.from(this.people.values(), async ({ store, device }) => [
      device.registry.pendingThreadWrites().length,
      await Promise.all(
        (await store.threadIds()).map(async (id) => [
          id,
          await store.readMessages(id),
          await store.readMeta(id),
          await store.readRuns(id),
        ]),
      ),
    ]);
    return JSON.stringify([
      [...this.#threads].map(([id, { messages, revision, meta }]) => [id, messages, revision, meta]),
      await Promise.all(folders),
    ]);
  }

  /** Everybody is online and finishes, until nothing changes any more. */
  async rest(): Promise<boolean> {
    // Each person is put online before connecting, whatever earlier steps left behind.
    for (const on of this.people.keys()) for (const deed of ['online', 'connect']) await this.happen({ on, do: deed });
    let last = '';
    for (let round = 0, same = 0; round < MOST_ROUNDS; round++) {
      for (const second of [false, true]) await this.happen({ on: 'cloud', do: 'cloud ends', second });
      for (const [on, person] of this.people) {
        // This goes past happen, so the words of such an ending are recorded by the `tick` step
        // that follows.
        for (const id of person.talks()) await person.end(id, this.#next());
        for (const deed of ['tick', 'round']) await this.happen({ on, do: deed });
      }
      const now = await this.#digest();
      // Rest takes three equal digests in a row: the first sets `same` to 0, the next two raise it
      // to 2. A single change starts the count again.
      same = now === last ? same + 1 : 0;
      if (same === 2) return true;
      last = now;
    }
    return false;
  }

  /** What does not hold, in short; empty when all is well. */
  async judge(): Promise<string[]> {
    const fault = (kind: string): void => void this.#faults.add(kind);
    // Comparing copies that still change would tell nothing, so only this and the faults found on
    // the way are answered.
    if (!(await this.rest())) return [...this.#faults, 'never rests'];
    for (const [name, { store, device }] of this.people) {
      for (const id of await store.threadIds()) {
        const there = this.#threads.get(id);
        const here = await store.readMessages(id);
        // Skips what the cloud deleted or lacks, and conversations of which this device has no
        // messages yet; those are fetched further down.
        if (!there?.meta || here.length === 0) continue;
        if (!isDeepStrictEqual(here.map(stateOf), there.messages.map(stateOf)))
          fault(`${name} is old until it opens ${id}`);
        if (waitingCalls(here).length > waitingCalls(there.messages).length)
          fault(`${name} asks what was answered in ${id}`);
      }
      const before = this.#cloud.log.length;
      await device.sync.reconcile();
      // A settled round may ask the cloud once, to learn whether there is news. A second request
      // means that something is fetched or sent again in each round.
      if (this.#cloud.log.length > before + 1)
        fault(
          `${name} asks the cloud for ever: ${this.#cloud.log
            .slice(before)
            .map(({ method, path }) => `${method} ${path}`)
            .join(', ')}`,
        );
    }
    const cloudRuns = [...this.#cloud.state.runs.values()].length;
    if (cloudRuns > this.#asked) fault(`${cloudRuns} runs in the cloud for ${this.#asked} messages`);

    // Everybody takes every conversation, also those they had not opened, so that #compare can
    // demand full copies from all.
    for (const person of this.people.values()) for (const id of this.#threads.keys()) await person.device.sync.pull(id);
    if (!(await this.rest())) fault('never rests, once all is open');
    await this.#compare(fault);
    return [...this.#faults].toSorted();
  }

  async #compare(fault: (kind: string) => void): Promise<void> {
    for (const [id, there] of this.#threads) {
      for (const [name, { store }] of this.people) {
        const meta = await store.readMeta(id);
        // For a deleted conversation it is a fault if either the device or the cloud still has a
        // meta. Its messages are not compared.
        if (!there.meta || this.#deleted.has(id)) {
          if (meta || there.meta) fault(`deleted, and back on ${name}: ${id}`);
          continue;
        }
        const here = await store.readMessages(id);
        if (!isDeepStrictEqual(here.map(stateOf), there.messages.map(stateOf)))
          fault(`${name} differs from the cloud in ${id}`);
        if (!isDeepStrictEqual(meta, there.meta)) fault(`the meta of ${id} differs on ${name}`);
        for (const run of await store.readRuns(id)) if (!there.runs.has(run.id)) fault(`the cloud lacks run ${run.id}`);
      }
      if (!there.meta) continue;
      const words = there.messages.flatMap(wordsOf);
      if (new Set(words).size !== words.length) fault(`${id} says something twice`);
      for (const { parts, metadata } of there.messages) {
        for (const part of parts) {
          const file = textField(part, 'url')?.split('/').at(-1);
          if (file && !there.files.has(file)) fault(`the cloud lacks file ${file}`);
        }
        if (
          metadata?.reportStatus === 'succeeded' &&
          !parts.some((part) => /w\d+done/.test(textField(part, 'text') ?? ''))
        )
          fault(`a report of ${metadata.reportOf} says nothing`);
      }
    }
    for (const [word, { thread, message, before }] of this.#words) {
      if (this.#deleted.has(thread)) continue;
      const messages = this.#threads.get(thread)?.messages ?? [];
      const at = messages.findIndex((each) => wordsOf(each).includes(word));
      if (at < 0) fault(`lost: ${word} of ${thread}`);
      else if (
        messages[at]!.id === message &&
        messages.slice(at + 1).some((later) => before.includes(later.id) && !wentOn(later))
      )
        fault(`out of its turn: ${word} of ${thread}`);
    }
  }

  async describe(): Promise<string> {
    // Gives one message as `m1=w1.+w2.output-avail`: its words, then the states of its parts cut
    // to twelve characters.
    const told = (messages: readonly ThreadMessage[]): string =>
      messages
        .map(
          (message) =>
            `${message.id}=${wordsOf(message).join('+')}${message.parts
              .map((part) => textField(part, 'state')?.slice(0, 12))
              .filter(Boolean)
              .join()}`,
        )
        .join(' ');
    const lines = [...this.#threads].map(
      ([id, { messages, revision, meta }]) => `cloud ${id}@${revision}${meta ? '' : ' deleted'}: ${told(messages)}`,
    );
    // `talks` is taken off its person and called alone, so it has to work without `this`.
    for (const [name, { store, device, talks }] of this.people) {
      for (const id of await store.threadIds())
        lines.push(`${name} ${id}@${device.registry.threadRevision(id)}: ${told(await store.readMessages(id))}`);
      lines.push(
        `${name} owes ${device.registry
          .pendingThreadWrites()
          .map(({ write }) => `${write.kind} ${write.threadId}`)
          .join(', ')}; talks ${talks().join()}; notes ${device.notes.map(({ detail }) => detail).join()}`,
      );
    }
    return lines.join('\n');
  }
}
