// Devices around one cloud workspace, the things that can happen to them, and what must hold when all is quiet.
import { setTimeout as pause } from 'node:timers/promises';
import type { Actor } from '@corvelane/protocol';
import { newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import { SYNC_EVERYTHING } from '@corvelane/protocol/model/cloud/cloud-sync';
import { cloudWorkspaceClient } from '@corvelane/storage/cloud/workspace-client';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../stand-ins/cloud/cloud.ts';
import { findAt } from '../../stand-ins/cloud/content.ts';
import { liveIn, pathOf } from '../../stand-ins/cloud/tree.ts';
import { folderOf, isPage, isUnder, Machine, wordsOf } from './machine.ts';

export type Name = 'A' | 'B' | 'C';

/** Steps that make no sense where they come do nothing, so that a trace can lose any of them. */
export interface Step {
  on: Name | 'cloud';
  /**
   * One of the words that `#on` knows. On the cloud, `forget feed` is looked for, and whatever
   * else comes restores something deleted.
   */
  do: string;
  path?: string;
  /**
   * The new path for `move` and `mv`, the other path for `swap`, and for `watch` the order
   * `backwards`.
   */
  to?: string;
  /** Never the same twice. */
  word?: string;
  /** For a round: the connection breaks at this request; `isLost` when the cloud had already done what it asked. */
  cut?: number;
  isLost?: boolean;
  /** For a round: the application is killed before this lasting step. */
  kill?: number;
  /** For a round: what else happens while the cloud answers this request. */
  meanwhile?: { at: number; step: Step };
}

export interface Circumstances {
  /** How many of the devices join when something has happened already. */
  late: number;
  habits: Partial<StandInCloud['habits']>;
}

/** Until the relay has stored what it was given. */
const STORED_MS = 60;
/**
 * Rest takes three equal digests in a row, so three rounds are the least and the others leave time
 * for changes to travel.
 */
const MOST_ROUNDS = 14;

/**
 * Runs steps on the devices and keeps book of the words they write, so that each can be asked for
 * at the end. `happen` leads a step to the cloud or to `#on`, which skips what makes no sense and
 * notes beforehand which words may disappear or must not return. `settle` then runs rounds until
 * nothing changes, and `faults` compares each folder with the cloud and looks for every written
 * word. `faults` needs `settle` first, since it counts on a started device in each machine.
 */
export class World {
  readonly machines = new Map<Name, Machine>();
  readonly #cloud: StandInCloud;
  readonly workspace: CloudWorkspace;
  /**
   * Each word is new, so finding it anywhere tells which write it came from.
   */
  readonly #written = new Set<string>();
  /** Taken away by another program before the cloud had them: that was somebody's will. */
  readonly #letGo = new Set<string>();
  /** Replaced by another file: an old version is enough. */
  readonly #overwritten = new Set<string>();
  /** Deleted while nobody else did anything. */
  readonly #gone = new Set<string>();
  /**
   * Who has done something since the last calm; `cloud` counts as one of them.
   */
  readonly #busy = new Set<string>();
  /**
   * Who had done something before the last calm. Together with `#busy` it tells whether more than
   * one ever took part.
   */
  readonly #ever = new Set<string>();
  /**
   * Emptied before each settling round, so after `settle` it holds failures of the last round at
   * most.
   */
  readonly #trouble = new Set<string>();

  private constructor(cloud: StandInCloud, workspace: CloudWorkspace) {
    this.#cloud = cloud;
    this.workspace = workspace;
  }

  /**
   * The late ones are the last names: with A, B, C and `late` 1, A and B start here. C has its
   * machine already, so steps can reach it, and it starts with a `start` step or at the latest in
   * `settle`.
   */
  static async open(names: readonly Name[], { late, habits }: Circumstances): Promise<World> {
    const cloud = await startCloud();
    Object.assign(cloud.habits, habits);
    const world = new World(cloud, await cloud.workspace());
    for (const name of names) world.machines.set(name, new Machine(cloud, world.workspace));
    for (const name of names.slice(0, names.length - late)) await world.machines.get(name)!.start();
    return world;
  }

  async close(): Promise<void> {
    for (const machine of this.machines.values()) await machine.end();
    await this.#cloud.close();
  }

  /**
   * `during` names the device whose round is waiting for an answer while this step happens.
   */
  async happen(step: Step, during?: Name): Promise<void> {
    if (step.on === 'cloud') return this.#inCloud(step);
    // While it syncs, somebody may work with it all the same.
    const isAtWork = step.on === during;
    // These would run or end the device in the middle of its own round, so they do nothing there.
    if (isAtWork && ['round', 'watch', 'stop', 'start', 'restart', 'exclude'].includes(step.do)) return;
    const machine = this.machines.get(step.on)!;
    if (machine.isAway && !['mount', 'watch', 'round'].includes(step.do)) return;
    await this.#on(machine, step.on, step);
    if (!isAtWork) await machine.rest();
    machine.watch();
  }

  /**
   * Something restored may rightly bring back deleted words, so nothing is expected to stay gone
   * after this.
   */
  async #inCloud({ do: what }: Step): Promise<void> {
    this.#busy.add('cloud');
    this.#gone.clear();
    if (what === 'forget feed') return this.workspace.forgetFeed();
    const { resources } = this.workspace.state;
    // A map keeps the order of insertion: this is the deleted resource that came into the map
    // last, not necessarily the one deleted last.
    const deleted = [...resources.values()].findLast(({ trashed }) => trashed);
    if (!deleted) return;
    const client = cloudWorkspaceClient({ api: this.#cloud.address, cookie: this.#cloud.jonas.cookie });
    const request = { version: 1, commandId: newCommandId() } as const;
    // The cloud may refuse, and that is no fault of the devices.
    await client.send(this.workspace.id, { kind: 'restore', resourceId: deleted.id, request }).catch(() => undefined);
  }

  async #on(machine: Machine, name: Name, step: Step): Promise<void> {
    const { path = '', to = '', word = '' } = step;
    const { device } = machine;
    // Only a step that gets as far as its work makes the device busy. One that is skipped must
    // not, or a later deletion would wrongly count as done beside others.
    const act = async (work: () => unknown): Promise<void> => {
      this.#busy.add(name);
      await work();
    };
    const isFree = !machine.isFolder(path) && machine.isFolder(folderOf(path));
    // The new word goes below the old text: `one` becomes `one` and `two` on two lines. A text
    // thus carries its earlier words along, and a lost one shows.
    const written = `${machine.read(path)}${word}\n`;
    const actor = device?.actor as Actor;
    switch (step.do) {
      case 'write': {
        // The folder of the path may be missing, but no file may stand in its place. `save` is
        // stricter and wants the folder to be there.
        if (machine.isFolder(path) || !(machine.isFolder(folderOf(path)) || !machine.has(folderOf(path)))) return;
        // With no application running, the same step is done as another program would do it, and
        // the checks of `save` apply.
        if (!device) return this.#on(machine, name, { ...step, do: 'save' });
        this.#touch(machine, path);
        this.#written.add(word);
        return act(() =>
          isPage(path)
            ? device.engine.pageWrite(path, written, actor)
            : device.engine.fileWriteBinary(path, Buffer.from(written), actor),
        );
      }
      case 'save':
      case 'replace':
        if (!isFree) return;
        this.#touch(machine, path);
        this.#written.add(word);
        return act(() => machine[step.do as 'save'](path, written));
      case 'folder':
        if (machine.has(path) || !machine.isFolder(folderOf(path))) return;
        return act(() => (device ? device.engine.folderCreate(path, actor) : machine.makeFolder(path)));
      case 'move': {
        if (!device) return this.#on(machine, name, { ...step, do: 'mv' });
        const isSensible =
          machine.has(path) && !machine.has(to) && machine.isFolder(folderOf(to)) && !isUnder(path, to);
        // Skips a folder that would get a file's name and the reverse: `F` to `a.md` compares true
        // with true, `a.md` to `H` false with false.
        if (!isSensible || machine.isFolder(path) === to.includes('.')) return;
        this.#touch(machine, path);
        const { engine } = device;
        const move = machine.isFolder(path)
          ? engine.folderRename
          : isPage(path)
            ? engine.pageRename
            : engine.fileRename;
        // The cloud may hold the name.
        return act(() => move(path, to, actor).catch(() => undefined));
      }
      case 'mv': {
        // Unlike `move`, this may land on an existing file, as a plain rename does.
        if (!machine.has(path) || path === to || isUnder(path, to) || !machine.isFolder(folderOf(to))) return;
        if (machine.isFolder(path) ? machine.has(to) || to.includes('.') : machine.isFolder(to) || !to.includes('.'))
          return;
        this.#touch(machine, path);
        // Must come before the rename, while the words of the file about to be replaced can still
        // be read.
        if (machine.has(to)) this.#replaces(machine, to);
        return act(() => machine.rename(path, to));
      }
      case 'swap': {
        const isSensible =
          machine.has(path) && machine.has(to) && machine.isFolder(path) === machine.isFolder(to) && path !== to;
        // Neither may lie within the other, and a page trades places only with a page.
        if (!isSensible || isUnder(path, to) || isUnder(to, path) || isPage(path) !== isPage(to)) return;
        this.#touch(machine, path);
        this.#touch(machine, to);
        // The third name keeps one text alive while the other takes its place; renaming straight
        // onto `to` would destroy what is there.
        return act(() => {
          machine.rename(path, '.swapped');
          machine.rename(to, path);
          machine.rename('.swapped', to);
        });
      }
      case 'delete': {
        if (!machine.has(path)) return;
        if (!device) return this.#on(machine, name, { ...step, do: 'rm' });
        const { engine } = device;
        const remove = machine.isFolder(path)
          ? engine.folderDelete
          : isPage(path)
            ? engine.pageDelete
            : engine.fileDelete;
        // Reads the words of the file, so it has to come before the deletion.
        this.#expectGone(machine, name, path);
        await act(() => remove(path, actor));
        return this.#unlessEmpty(machine);
      }
      case 'rm':
        if (!machine.has(path)) return;
        this.#expectGone(machine, name, path);
        // `delete` goes through the trash, where `faults` looks for words. This goes past it, so
        // the words need to be excused here.
        this.#replaces(machine, path);
        await act(() => machine.remove(path));
        return this.#unlessEmpty(machine);
      case 'restore': {
        const entry = (await device?.engine.trash.list())?.find(({ originalPath }) => originalPath === path);
        if (!device || !entry || !(machine.isFolder(folderOf(path)) || !machine.has(folderOf(path)))) return;
        // What comes out of the trash is meant to be back.
        this.#gone.clear();
        return act(() => device.engine.trashRestore(entry.id, actor));
      }
      case 'open':
        return machine.openEditor(path);
      case 'type':
        if (await machine.type(word)) this.#written.add(word);
        this.#gone.clear();
        // Does nothing but mark the device as busy, whether or not a word was typed.
        return act(() => undefined);
      case 'close':
        return machine.closeEditors();
      case 'unmount':
        return machine.unmount();
      case 'mount':
        return machine.mount();
      case 'exclude':
        if (!device) return;
        this.#gone.clear();
        // Hands over a whole selection, so excluding `G` after `F` asks for `G` alone.
        return act(() => device.replica.select({ ...SYNC_EVERYTHING, excludedFolders: [path] }));
      case 'watch':
        return machine.notice(to === 'backwards');
      case 'round':
        return this.#round(machine, name, step);
      case 'stop':
        return machine.stop();
      case 'start':
        return machine.start();
      case 'restart':
        await machine.stop();
        return machine.start();
    }
  }

  /**
   * Sets up the trouble the step asks for, runs one round and takes the trouble away again.
   */
  async #round(machine: Machine, name: Name, { cut = 0, isLost = false, kill = 0, meanwhile }: Step): Promise<void> {
    const over: (() => void)[] = [];
    if (meanwhile) {
      const wait = (): Promise<void> => this.happen(meanwhile.step, name);
      over.push(this.#cloud.trouble('* /api/*', { after: meanwhile.at, wait }));
    }
    if (cut > 0) {
      // Requests are counted from 1 in `cut`: with 3, two pass and the third breaks.
      const passed = { after: cut - 1 };
      // The first rule breaks the request itself, either before the cloud has acted or after. The
      // second has no end, so the line stays dead for the rest of the round.
      over.push(this.#cloud.trouble('* /*', { ...passed, drop: isLost ? 'after' : 'before' }));
      over.push(this.#cloud.trouble('* /*', { ...passed, drop: 'before', times: Infinity }));
    }
    try {
      await machine.round(kill);
    } catch (error) {
      const why = error instanceof Error ? error.message : String(error);
      // A cut explains a failure, and so does a folder that is away, even if it went away during
      // the round. A kill is no excuse: an error that comes out of a killed round is noted.
      if (cut === 0 && !machine.isAway) this.#trouble.add(`a round failed: ${why}`);
    } finally {
      // Trouble left in place would also hit the rounds that come later, above all the rule
      // without end.
      for (const end of over) end();
    }
  }

  /** Lets everything run until nothing changes any more. Answers whether it came to that. */
  async settle(): Promise<boolean> {
    // An absent folder or an open editor would keep a device from showing its true state, so both
    // are dealt with first.
    for (const machine of this.machines.values()) {
      machine.mount();
      await machine.closeEditors();
    }
    if (!(await this.#rests())) return false;
    // A folder emptied on purpose is only believed in at the next start.
    const emptied = [...this.machines.values()].filter((machine) => machine.list().length === 0);
    for (const machine of emptied) {
      await machine.stop();
      await machine.start();
    }
    // A restart may set off new changes, so rest has to be reached again, but only if there was
    // one.
    return emptied.length === 0 || this.#rests();
  }

  /**
   * Digests x, y, y, y end it in the fourth round: `same` counts repetitions and starts again at 0
   * with every change. The watch and round steps mark nobody as busy, so settling does not count
   * as somebody's work.
   */
  async #rests(): Promise<boolean> {
    let last = '';
    let same = 0;
    for (let round = 0; round < MOST_ROUNDS; round++) {
      this.#trouble.clear();
      for (const [name, machine] of this.machines) {
        // Brings in the late and the stopped devices too, without which `#digest` would find no
        // registry to read.
        await machine.start();
        await this.happen({ on: name, do: 'watch' });
        await this.happen({ on: name, do: 'round' });
      }
      await pause(STORED_MS);
      const now = this.#digest();
      same = now === last ? same + 1 : 0;
      if (same === 2) return true;
      last = now;
    }
    return false;
  }

  /** Nobody is in the middle of anything. */
  calm(): void {
    for (const name of this.#busy) this.#ever.add(name);
    this.#busy.clear();
  }

  /**
   * Takes in what is still waiting or queued and the length of the feed, not just the files. Equal
   * folders alone could hide a change that is still on its way.
   */
  #digest(): string {
    const here = [...this.machines.values()].map((machine) => {
      const { registry } = machine.device!;
      const live = registry.resources().filter(({ deletedAt }) => deletedAt === null);
      const waiting = live.map(({ id, path, textWaiting, wanted }) => [id, path, textWaiting, wanted]);
      const queued = [...registry.pending(), ...registry.refused()].map(({ seq, code }) => [seq, code]);
      return [...this.#folder(machine), waiting, queued];
    });
    return JSON.stringify([this.workspace.state.feed.length, here]);
  }

  /** What does not hold; empty when all is well. */
  async faults(): Promise<string[]> {
    // A set, so the same fault on three devices is told once. The texts name no path or device,
    // which lets `shrink` recognise a fault in a shorter trace where another file shows it.
    const found = new Set(this.#trouble);
    const cloud = this.#tree();
    const set: string[] = [];
    const trashed: string[] = [];
    for (const machine of this.machines.values()) {
      const { engine, registry } = machine.device!;
      const here = this.#folder(machine);
      const { excludedFolders = [] } = registry.binding()?.selection ?? {};
      // What a device itself lists as not synced, or was told to leave out, may differ from the
      // cloud, along with all below it.
      const marked = [...registry.unsynced().map(({ path }) => path), ...excludedFolders];
      const isMarked = (path: string): boolean => marked.some((mark) => path === mark || isUnder(mark, path));
      // With a folder of the same name that this device does not look at, the person has to choose.
      const refused = excludedFolders.length > 0 ? [] : registry.refused();
      for (const { command, code } of refused) found.add(`refused: ${command.kind} ${code}`);
      for (const { command } of registry.pending()) found.add(`still queued: ${command.kind}`);
      for (const [path, text] of here) {
        const theirs = cloud.get(path);
        const what = text === null ? 'folder' : isPage(path) ? 'page' : 'file';
        if (isMarked(path) || theirs === text || (text === '' && what === 'file')) continue;
        // Undefined means that the cloud has nothing there, while null stands for a folder.
        found.add(theirs === undefined ? `a ${what} is only in a folder` : `a ${what} differs`);
      }
      for (const [path, text] of cloud) {
        const { id } = findAt(this.workspace.state, `Data/${path}`)!;
        // The device may know this resource under another path than the cloud does, so a mark on
        // either one explains why it is not here.
        const isHidden = isMarked(path) || isMarked(registry.resource(id)?.path ?? path);
        if (!here.has(path) && !isHidden) found.add(`a ${text === null ? 'folder' : 'file'} is missing in a folder`);
      }
      for (const text of here.values()) {
        const words = wordsOf(text ?? '');
        // No word is given out twice, so one that stands twice in a text comes from an edit
        // applied again.
        if (new Set(words).size < words.length) found.add('a text is doubled');
        if (words.some((word) => this.#gone.has(word))) found.add('a deleted file is back');
      }
      for (const { id } of await engine.recovery.list()) set.push(await engine.recovery.readText(id));
      for (const { id } of await engine.trash.list()) {
        trashed.push(Buffer.from((await engine.trash.readBytes(id))?.bytes ?? []).toString());
      }
    }
    // With a single one at work there is nothing to conflict with, hence no reason to set a text
    // aside.
    if (new Set([...this.#ever, ...this.#busy]).size === 1 && set.length > 0)
      found.add('a text was set aside though nobody else wrote');

    // All places where a word still counts as there: set aside, in a trash, in the latest text of
    // any cloud resource even if deleted, or in a file on some device.
    const current = new Set([...set, ...trashed, ...this.#currentTexts()].flatMap(wordsOf));
    for (const machine of this.machines.values()) for (const word of this.#wordsIn(machine)) current.add(word);
    const ever = this.#everInCloud();
    for (const word of this.#written) {
      if (current.has(word) || this.#letGo.has(word)) continue;
      // A word that is in none of these places and was never in the cloud is gone for good. One
      // that the cloud holds in an older version is a fault too, unless its file was knowingly
      // replaced.
      if (!ever.has(word)) found.add('A TEXT IS LOST');
      else if (!this.#overwritten.has(word)) found.add('a text is only in an old version');
    }
    return [...found].toSorted();
  }

  #folder(machine: Machine): Map<string, string | null> {
    return new Map(machine.list().map((path) => [path, machine.isFolder(path) ? null : machine.read(path)]));
  }

  /** Without files whose bytes never came up, which nobody else can have. */
  #tree(): Map<string, string | null> {
    const contents = this.workspace.contents();
    const live = liveIn(this.workspace.state).filter(({ kind, versions }) => kind !== 'file' || versions.length > 0);
    const inData = live
      .map((resource) => pathOf(this.workspace.state, resource))
      .filter((path) => path.startsWith('Data/'));
    // Cuts off `Data/`, so that `Data/F/a.md` can be compared with `F/a.md` on a device. A folder
    // has no content and becomes null, as in `#folder`.
    return new Map(inData.map((path) => [path.slice('Data/'.length), contents.get(path)?.toString() ?? null]));
  }

  /** Of live and of deleted ones. */
  #currentTexts(): string[] {
    return [...this.workspace.state.resources.values()].map(
      ({ history, versions }) => history.at(-1)?.after ?? versions.at(-1)?.blob.bytes.toString() ?? '',
    );
  }

  #everInCloud(): Set<string> {
    const texts = [...this.workspace.state.resources.values()].flatMap(({ history, versions }) => [
      ...history.map(({ after }) => after),
      ...versions.map(({ blob }) => blob.bytes.toString()),
    ]);
    return new Set(texts.flatMap(wordsOf));
  }

  #wordsIn(machine: Machine, below = ''): string[] {
    const files = machine.files().filter((path) => below === '' || path === below || isUnder(below, path));
    return files.flatMap((path) => wordsOf(machine.read(path)));
  }

  /** Somebody works with it, so it is no wonder if it stays. */
  #touch(machine: Machine, path: string): void {
    // One such word is enough to drop the whole expectation. This has to run before the change,
    // while the old words are still in the file.
    if (this.#wordsIn(machine, path).some((word) => this.#gone.has(word))) this.#gone.clear();
  }

  #replaces(machine: Machine, path: string): void {
    const known = this.#everInCloud();
    // What the cloud has seen must at least survive there as an old version; what it has not seen
    // may vanish altogether.
    for (const word of this.#wordsIn(machine, path)) (known.has(word) ? this.#overwritten : this.#letGo).add(word);
  }

  #expectGone(machine: Machine, name: Name, path: string): void {
    // True as well when nobody has been busy since the last calm. If B wrote in the meantime, a
    // deletion by A promises nothing, since B's change may keep the file.
    const isAlone = [...this.#busy].every((busy) => busy === name);
    const others = machine.files().filter((file) => file !== path && !isUnder(path, file));
    // A word that also stands in another file on this device will rightly stay.
    const elsewhere = new Set(others.flatMap((file) => wordsOf(machine.read(file))));
    if (!isAlone || others.length === 0) return;
    for (const word of this.#wordsIn(machine, path)) if (!elsewhere.has(word)) this.#gone.add(word);
  }

  /** An emptied folder deletes nothing. */
  #unlessEmpty(machine: Machine): void {
    // Takes back what `#expectGone` has just noted, as the other devices may keep their files.
    if (machine.list().length === 0) this.#gone.clear();
  }
}
