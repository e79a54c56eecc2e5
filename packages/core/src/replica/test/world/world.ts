// Devices around one workspace, and what happens to them.
import { setTimeout as pause } from 'node:timers/promises';
import { newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import { cloudWorkspaceClient } from '@corvelane/storage/cloud/workspace-client';
import type { CloudWorkspace, StandInCloud } from '../../../../../../e2e/stand-ins/cloud/cloud.ts';
import { inside, outside, whileClosed } from './deeds.ts';
import { faultsOf, shownIn } from './faults.ts';
import { Ledger, told } from './ledger.ts';
import { Machine } from './machine.ts';
import { type DeviceName, DEVICES, type Step } from './steps.ts';

/**
 * Coming to rest takes three equal digests in a row, so a change that first shows in round 12 can
 * still settle by round 14, and one in round 13 cannot.
 */
const MOST_ROUNDS = 14;
/** Within which the relay stores what it was just sent. */
const STORED_MS = 45;

/**
 * Plays a story of steps on several devices that share one cloud workspace. Steps go through
 * happen, rest brings everything to a standstill, and faults compares what is then left with the
 * ledger. The ledger and the list of trouble are shared by all the devices.
 */
export class World {
  readonly machines: ReadonlyMap<DeviceName, Machine>;
  readonly #cloud: StandInCloud;
  readonly #workspace: CloudWorkspace;
  readonly #ledger = new Ledger();
  #trouble: string[] = [];

  /**
   * Every name in DEVICES gets a machine, even one that does not take part at the beginning; a
   * later "join" starts it.
   */
  private constructor(cloud: StandInCloud, workspace: CloudWorkspace) {
    this.#cloud = cloud;
    this.#workspace = workspace;
    this.machines = new Map(DEVICES.map((name) => [name, new Machine(name, cloud, workspace)]));
  }

  /**
   * Devices start one after another in the given order, each only once the one before has finished
   * starting.
   */
  static async begin(cloud: StandInCloud, devices: readonly DeviceName[]): Promise<World> {
    const world = new World(cloud, await cloud.workspace());
    for (const name of devices) await world.machines.get(name)!.start();
    return world;
  }

  async end(): Promise<void> {
    for (const machine of this.machines.values()) await machine.end();
  }

  get #joined(): Machine[] {
    return [...this.machines.values()].filter(({ hasJoined }) => hasJoined);
  }

  /**
   * A step that makes no sense at the moment is skipped without an error, so a story may hold
   * steps in any order. "join" is handled before the check below because it is meant for a machine
   * that has not joined yet.
   */
  async happen(step: Step): Promise<void> {
    if (step.on === 'cloud') return this.#happenThere(step);
    const machine = this.machines.get(step.on)!;
    if (step.do === 'join') return machine.hasJoined ? undefined : machine.start();
    // A machine that is away still takes "calm", since rest mounts every joined machine before it
    // does anything else.
    if (!machine.hasJoined || (machine.isAway && !['mount', 'watch', 'round', 'calm'].includes(step.do))) return;
    switch (step.do) {
      case 'calm':
        // The ledger hears of quiet only when rest really came; after a failed rest it keeps what
        // it had.
        if (await this.rest()) this.#ledger.isQuiet();
        return;
      case 'round':
        return machine.isRunning && !machine.isBusy ? this.#round(machine, step) : undefined;
      case 'watch':
        if (!machine.isRunning || machine.isBusy) return;
        // Steps nested in this one come back through happen and meet the same guards, so a nested
        // round on a busy machine is skipped.
        await machine.befallen(
          step,
          () => machine.notice(),
          (inner) => this.happen(inner),
        );
        return;
      case 'unmount':
        return machine.unmount();
      case 'mount':
        return machine.mount();
      case 'stop':
        return machine.isBusy ? undefined : machine.stop();
      case 'start':
        return machine.isRunning ? undefined : machine.start();
      case 'restart':
        if (machine.isBusy) return;
        await machine.stop();
        return machine.start();
      default:
        return this.#act(machine, step);
    }
  }

  /**
   * Deeds in the outside table work whether or not the application runs. Any other is looked up in
   * the inside table while it runs and in whileClosed otherwise; a deed found in neither does
   * nothing.
   */
  async #act(machine: Machine, { do: deed, path = '', to = '', word }: Step): Promise<void> {
    const act = outside[deed] ?? (machine.isRunning ? inside : whileClosed)[deed];
    // That waits for the round under way, which waits for this.
    if (!act || (machine.isBusy && deed === 'exclude')) return;
    const scene = { machine, ledger: this.#ledger, workspace: this.#workspace };
    // Swallowed are errors that carry a code or whose message contains "exists". Anything else,
    // such as a plain TypeError, is thrown on and ends the story.
    try {
      await act(scene, { path, to, ...(word !== undefined && { word }) });
    } catch (error) {
      // The application may refuse what makes no sense; what it says then is for other tests.
      if (!(error instanceof Error) || !('code' in error || error.message.includes('exists'))) throw error;
    }
  }

  async #happenThere({ do: deed, word }: Step): Promise<void> {
    this.#ledger.expectNothingGone('cloud');
    if (deed === 'forget feed') return this.#workspace.forgetFeed();
    const trashed = [...this.#workspace.state.resources.values()].filter((resource) => resource.trashed);
    // The word picks one of the trashed resources: "w7" with three in the trash gives 7 % 3 = 1,
    // the second. With no word or an empty trash the index is NaN, nothing is chosen and the step
    // ends.
    const chosen = trashed[Number(word?.replace('w', '')) % trashed.length];
    if (!chosen) return;
    const client = cloudWorkspaceClient({ api: this.#cloud.address, cookie: this.#cloud.jonas.cookie });
    const request = { version: 1, commandId: newCommandId() } as const;
    // A restore that fails is ignored, as a refused deed on a device is.
    await client.send(this.#workspace.id, { kind: 'restore', resourceId: chosen.id, request }).catch(() => undefined);
  }

  /**
   * A failure comes back from befallen as a value and is noted only if the machine is not away
   * afterwards, because a nested step may unmount it in mid-round. The pause follows failed rounds
   * too.
   */
  async #round(machine: Machine, step: Step): Promise<void> {
    const failure = await machine.befallen(
      step,
      (device) => device.round(),
      (inner) => this.happen(inner),
    );
    if (failure && !machine.isAway)
      this.#trouble.push(`${machine.name}: ${failure instanceof Error ? failure.message : String(failure)}`);
    await pause(STORED_MS);
  }

  /** Everything runs and nothing fails, until nothing changes any more. Answers whether that ever comes. */
  async rest(): Promise<boolean> {
    if (!(await this.#comeToRest())) return false;
    // A folder that lost all it had at one stroke deletes nothing, and gets it back at the next start.
    const emptied = this.#joined.filter((machine) => machine.isEmptied());
    for (const { name } of emptied) await this.happen({ on: name, do: 'restart' });
    // What the cloud keeps refusing the person gives up, except for what only this device has.
    const givenUp = this.#joined.map((machine) => machine.giveUpRefused());
    // The map above visits every machine, where some() would stop at the first that gave something
    // up. A second settling is needed only if a machine was restarted or gave something up.
    return (emptied.length === 0 && !givenUp.includes(true)) || this.#comeToRest();
  }

  /**
   * Undoes what could hold a device back: mounts its folder, starts it if it is stopped and closes
   * its open pages. Then all devices take turns until the digest stays the same.
   */
  async #comeToRest(): Promise<boolean> {
    const machines = this.#joined;
    for (const machine of machines) {
      machine.mount();
      if (!machine.isRunning) await machine.start();
      for (const path of Array.from(machine.open.keys())) await machine.close(path).catch(() => undefined);
    }
    // A digest is never an empty string, so the first round always counts as a change.
    let last = '';
    let same = 0;
    for (let round = 0; round < MOST_ROUNDS; round++) {
      // Emptied before each round, so failures that a later round overcomes are forgotten and
      // faults reports only those that last.
      this.#trouble = [];
      for (const machine of machines) {
        await machine.notice();
        await this.#round(machine, { on: machine.name, do: 'round' });
      }
      const now = this.#digest();
      same = now === last ? same + 1 : 0;
      if (same === 2) return true;
      last = now;
    }
    return false;
  }

  /**
   * Covers the feed's length, the files, the number of commands pending and refused, and the
   * records. Of a deletion only the fact counts, not its time.
   */
  #digest(): string {
    const states = this.#joined.map((machine) => {
      const { registry } = machine.device;
      const records = registry
        .resources()
        .map(({ id, path, deletedAt, textWaiting, wanted }) => [id, path, deletedAt === null, textWaiting, wanted]);
      return [[...machine.contents()], registry.pending().length, registry.refused().length, records];
    });
    return JSON.stringify([this.#workspace.state.feed.length, states]);
  }

  /** What does not hold, in short; empty when all is well. */
  async faults(): Promise<string[]> {
    const found = await faultsOf(this.#workspace, this.#joined, this.#ledger);
    for (const trouble of this.#trouble) found.add(`a round fails: ${trouble}`);
    return [...found].toSorted();
  }

  /** What stands where, for whoever looks for the reason of a fault. */
  describe(): string {
    const files = (contents: Iterable<[string, string | null]>): string =>
      Array.from(contents, ([path, text]) => `${path}=${told(text)}`).join(' ');
    const lines = this.#joined.map((machine) => {
      const folder = `${machine.name}: ${files(machine.contents())}`;
      // The registry and activity are read only from a running machine; a stopped one shows just
      // its folder.
      if (!machine.isRunning) return folder;
      const { registry, activity } = machine.device;
      // A page reads like "a.md@3(send)": its path, its metadata revision and, if text is waiting,
      // which way.
      const known = registry
        .resources()
        .filter(({ deletedAt, path }) => deletedAt === null && path)
        .map(({ path, metadataRevision: at, textWaiting }) => `${path}@${at}${textWaiting ? `(${textWaiting})` : ''}`);
      const owed = [...registry.pending(), ...registry.refused()];
      const owes = owed.map(({ command, code }) => `${command.kind}${code ? `!${code}` : ''}`);
      const did = activity.slice(-12).map(({ event, path, detail = '' }) => `${event} ${path} ${detail}`.trim());
      return `${folder}\n   knows ${known.join(' ')}\n   owes ${owes.join(' ')}\n   did ${did.join(', ')}`;
    });
    return [`cloud: ${files(Object.entries(shownIn(this.#workspace)))}`, ...lines].join('\n');
  }
}
