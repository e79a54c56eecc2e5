// One device: its application, and what other programs do to its folder.
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isCanvasPath, isPagePath, isUnderFolder } from '@corvelane/protocol';
import type { CloudWorkspace, StandInCloud } from '../../../../../../e2e/stand-ins/cloud/cloud.ts';
import { type Device, openDevice } from '../device.ts';
import { afterDeath, inAnotherLife, Killed, killedBefore } from '../lives.ts';
import { shownAt, storedAt } from './drawings.ts';
import { FolderWatch, listing } from './folder-watch.ts';
import type { DeviceName, Step } from './steps.ts';

/**
 * Used when a step names no kill: a count of lasting steps that no round gets to.
 */
const NEVER = Number.MAX_SAFE_INTEGER;

/**
 * The application may stop, die and start again while the folder stays. What reaches through the
 * device getter throws when the application is not running; what other programs do touches only
 * the disk, and so also works while it is stopped.
 */
export class Machine {
  readonly name: DeviceName;
  readonly #cloud: StandInCloud;
  readonly #workspace: CloudWorkspace;
  #device: Device | null = null;
  /**
   * Learned at the first start and kept through stops and deaths, so that later starts open the
   * same folder again. Paths on disk cannot be built before that.
   */
  #root: string | undefined;
  #watch: FolderWatch | null = null;
  /** The handles by which its editors hold pages. */
  readonly open = new Map<string, string>();
  readonly excluded: string[] = [];
  /** Where everything is while the disk of the folder is not mounted. */
  #away: string | null = null;
  /** Set while a round of it is under way. */
  isBusy = false;

  constructor(name: DeviceName, cloud: StandInCloud, workspace: CloudWorkspace) {
    this.name = name;
    this.#cloud = cloud;
    this.#workspace = workspace;
  }

  get device(): Device {
    if (!this.#device) throw new Error(`${this.name} is not running`);
    return this.#device;
  }
  get isRunning(): boolean {
    return this.#device !== null;
  }
  get hasJoined(): boolean {
    return this.#root !== undefined;
  }
  get data(): string {
    return join(this.#root!, 'Data');
  }

  async start(): Promise<void> {
    const { mara, jonas } = this.#cloud;
    // B belongs to a different person than A and C, who share one.
    const person = this.name === 'B' ? jonas : mara;
    this.#device = await openDevice(this.#cloud, this.#workspace, { person, ...(this.#root && { root: this.#root }) });
    this.#root = this.#device.root;
    // The baseline is taken after the device has opened. What other programs did while it was
    // stopped is therefore in the baseline already, and notice will not report it.
    this.#watch = new FolderWatch(this.data);
  }

  async stop(): Promise<void> {
    if (!this.#device) return;
    // Closing goes through the engine, so it has to come before the device is given up.
    for (const path of Array.from(this.open.keys())) await this.close(path);
    await this.#device.abandon();
    this.#device = null;
  }

  async end(): Promise<void> {
    // The folder set aside lies beside the root, not in it. Without mounting it first, removing
    // the root would leave it on the disk.
    this.mount();
    await this.stop();
    if (this.#root) rmSync(this.#root, { recursive: true, force: true });
  }

  /** Everything in the folder but what this device keeps out. */
  contents(): Map<string, string | null> {
    return this.hasJoined ? listing(this.data) : new Map();
  }
  /** Nothing is left of what it had. */
  isEmptied(): boolean {
    return this.hasJoined && this.contents().size === 0 && this.device.registry.heldFiles().length > 2;
  }
  has(path: string): boolean {
    return existsSync(join(this.data, path));
  }
  isFolder(path: string): boolean {
    return this.has(path) && statSync(join(this.data, path)).isDirectory();
  }
  read(path: string): string {
    return this.has(path) ? shownAt(path, readFileSync(join(this.data, path), 'utf8')) : '';
  }

  /** What the application shows of a page, which may be ahead of its file. */
  shown(path: string): string {
    // A page that the engine holds answers from its live document; any other path falls back to
    // the file, and to an empty text when there is no file.
    return this.device.engine.pages.at.get(path)?.shadow.text() ?? this.read(path);
  }

  // --- What the person does in the application ---

  async exclude(folder: string): Promise<void> {
    if (this.excluded.includes(folder)) return;
    this.excluded.push(folder);
    const { replica } = this.device;
    // The whole list is handed over, not just the new folder, and as a copy, so that a later push
    // does not reach into a selection already given.
    await replica.select({ ...replica.state.selection, excludedFolders: [...this.excluded] });
  }

  giveUpRefused(): boolean {
    if (!this.#device) return false;
    const { registry } = this.#device;
    // Refused creates are left as they are. The others are settled one by one, and the registry is
    // put in doubt once if there were any. The answer tells whether something was given up.
    const refused = registry.refused().filter(({ command }) => command.kind !== 'create');
    for (const { seq } of refused) registry.settle(seq);
    if (refused.length > 0) registry.doubt();
    return refused.length > 0;
  }

  async write(path: string, text: string): Promise<void> {
    const { engine, actor } = this.device;
    if (isPagePath(path)) await engine.pageWrite(path, text, actor);
    else if (isCanvasPath(path)) await engine.fileWrite(path, storedAt(path, text), actor);
    else await engine.fileWriteBinary(path, Buffer.from(text), actor);
  }

  async createFolder(path: string): Promise<void> {
    await this.device.engine.folderCreate(path);
  }

  async move(path: string, to: string): Promise<void> {
    const { engine, actor } = this.device;
    // The disk decides first whether this is a folder; only then does the name choose between page
    // and file. A path that does not exist is thus treated by its name.
    if (this.isFolder(path)) await engine.folderRename(path, to, actor);
    else if (isPagePath(path)) await engine.pageRename(path, to, actor);
    else await engine.fileRename(path, to, actor);
  }

  async delete(path: string): Promise<void> {
    const { engine, actor } = this.device;
    if (this.isFolder(path)) await engine.folderDelete(path, actor);
    else if (isPagePath(path)) await engine.pageDelete(path, actor);
    else await engine.fileDelete(path, actor);
    // Handles of pages that went with the folder are dropped without being closed, so that stop
    // does not try to close them later.
    for (const open of this.open.keys()) if (isUnderFolder(path, open)) this.open.delete(open);
  }

  /** The newest copy of that path in the trash of this device. */
  async restore(path: string): Promise<void> {
    const { engine, actor } = this.device;
    const entry = (await engine.trash.list()).find(({ originalPath }) => originalPath === path);
    if (entry) await engine.trashRestore(entry.id, actor);
  }

  async openPage(path: string): Promise<void> {
    const { engine } = this.device;
    const { document } = await engine.docOpen(path, undefined, { inWindow: true });
    this.open.set(path, engine.docHandle(document));
  }

  type(path: string, line: string): void {
    const document = this.device.engine.liveDoc(this.open.get(path)!);
    // Goes into the live document and not to the file, as typing does. Without a live document
    // nothing happens.
    document?.shadow.setText(`${document.shadow.text()}${line}`, 'local-editor');
  }

  async close(path: string): Promise<void> {
    const handle = this.open.get(path);
    // Forgotten before the engine is asked, so a close that fails is not tried again by stop.
    this.open.delete(path);
    if (handle) await this.device.engine.docClose(handle);
  }

  // --- What other programs do ---

  save(path: string, text: string): void {
    // Writes in place, so an existing file keeps its inode and the watch can tell only by size and
    // time.
    writeFileSync(join(this.data, path), storedAt(path, text));
  }
  /** As editors do that write a new file and put it in the old one's place. */
  replace(path: string, text: string): void {
    // The new file lies in the same folder, so the rename stays on one file system and swaps the
    // file in one step.
    const beside = join(this.data, dirname(path), '.new.tmp');
    writeFileSync(beside, storedAt(path, text));
    renameSync(beside, join(this.data, path));
  }
  rename(path: string, to: string): void {
    renameSync(join(this.data, path), join(this.data, to));
  }
  remove(path: string): void {
    rmSync(join(this.data, path), { recursive: true });
  }
  makeFolder(path: string): void {
    mkdirSync(join(this.data, path));
  }

  get isAway(): boolean {
    return this.#away !== null;
  }
  /** Leaves the empty folder in which the disk was mounted. */
  unmount(): void {
    // A second unmount would lose track of the folder set aside, and an empty folder would look
    // the same before and after.
    if (this.#away || this.contents().size === 0) return;
    this.#away = `${this.#root}-away`;
    renameSync(this.data, this.#away);
    mkdirSync(this.data);
  }
  mount(): void {
    if (!this.#away) return;
    // A folder cannot be renamed over one that has something in it, so the empty one goes first,
    // with whatever was written there in the meantime.
    rmSync(this.data, { recursive: true });
    renameSync(this.#away, this.data);
    this.#away = null;
  }

  /** The application hears what became of its folder. */
  async notice(): Promise<void> {
    const { engine, replica } = this.device;
    // Told one after another in the order of the watch, so a new folder is heard of before its
    // files.
    for (const [path, change] of this.#watch!.changes()) {
      if (change === 'delete') await engine.ingestExternalDelete(path);
      else await engine.ingestExternalChange(path, change);
    }
    // An empty turn is run last and awaited, so notice does not return before that turn has had
    // its go.
    await replica.state.turns.run(() => undefined);
  }

  /** Runs work of the application, with whatever befalls it. Answers how it failed, if it did. */
  async befallen(
    { cut, lost, kill, during }: Step,
    work: (device: Device) => Promise<void>,
    happen: (step: Step) => Promise<void>,
  ): Promise<unknown> {
    let asked = 0;
    let failure: unknown;
    const request = async (send: () => Promise<Response>): Promise<Response> => {
      asked += 1;
      // Comes before the request is sent, so the cloud may already have changed when it arrives.
      // With "[2: A round]", A's round runs after the first request was answered or failed and
      // before the second goes out.
      if (during && asked === during.at) await inAnotherLife(() => happen(during.step));
      // With cut 3 and lost, requests 1 and 2 go through, 3 reaches the cloud but its answer is
      // thrown away, and from 4 on nothing is sent. Without lost, 3 is not sent either. The error
      // has the shape that fetch gives when the network fails.
      if (cut === undefined || asked < cut) return send();
      if (asked === cut && lost) await send();
      throw new TypeError('fetch failed', { cause: new Error('the connection was cut') });
    };
    this.isBusy = true;
    const device = this.device;
    const carryOut = (): Promise<void> =>
      work(device).catch((error: unknown) => {
        // A death must pass through to killedBefore; any other error is kept as the answer and
        // ends the work normally.
        if (error instanceof Killed) throw error;
        failure = error;
      });
    const lived = await killedBefore(kill ?? NEVER, carryOut, request).finally(() => (this.isBusy = false));
    // Once a connection is cut a failure is to be expected, so it is not reported. Without a cut
    // the caller gets it.
    if (lived) return cut === undefined ? failure : undefined;
    // The handles belonged to the application that died. The old device is abandoned before start
    // opens a new one on the same root, with a fresh watch.
    this.open.clear();
    await afterDeath(() => device.abandon());
    await this.start();
    return undefined;
  }
}
