// One device: a folder, the application on it, and other programs that work in the same folder.
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { ORIGIN_LOCAL_EDITOR } from '@corvelane/core/documents/shadow-doc';
import type { LiveDocument } from '@corvelane/core/engine/state';
import { type Device, openDevice } from '../../../packages/core/src/replica/test/device.ts';
import { afterDeath, killedBefore } from '../../../packages/core/src/replica/test/lives.ts';
import type { CloudWorkspace, StandInCloud } from '../../stand-ins/cloud/cloud.ts';

export const isPage = (path: string): boolean => path.endsWith('.md');
export const isUnder = (folder: string, path: string): boolean => path.startsWith(`${folder}/`);
export const folderOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')));
/** Each word is one character, which no merge can take apart. */
export const wordAt = (count: number): string => String.fromCodePoint(0x4e00 + count);
export const wordsOf = (text: string): string[] => Array.from(text.replaceAll(/\s/g, ''));

export class Machine {
  readonly root = mkdtempSync(join(tmpdir(), 'endure-sync-'));
  readonly #cloud: StandInCloud;
  readonly #workspace: CloudWorkspace;
  #device: Device | null = null;
  readonly #editors = new Map<string, LiveDocument>();
  /** Where everything is while the disk is not mounted. */
  #away: string | null = null;
  /** The folder as it was after the last step. */
  #seen = new Map<string, string>();
  /** What the application is still to be told of, and whether something came there or went. */
  readonly #changed = new Map<string, boolean>();

  constructor(cloud: StandInCloud, workspace: CloudWorkspace) {
    this.#cloud = cloud;
    this.#workspace = workspace;
    // There may be something in it before it follows the workspace.
    mkdirSync(join(this.root, 'Data'));
  }

  get device(): Device | null {
    return this.#device;
  }

  async start(): Promise<void> {
    if (this.#device) return;
    this.#device = await openDevice(this.#cloud, this.#workspace, { root: this.root });
    this.#seen = this.#standing();
    this.#changed.clear();
  }

  async stop(): Promise<void> {
    await this.#device?.abandon();
    this.#device = null;
    this.#editors.clear();
  }

  async end(): Promise<void> {
    this.mount();
    await this.stop();
    rmSync(this.root, { recursive: true, force: true });
  }

  async openEditor(path: string): Promise<void> {
    const engine = this.#device?.engine;
    if (!engine || !isPage(path) || this.isFolder(path) || !this.has(path)) return;
    const { document } = await engine.docOpen(path);
    this.#editors.set(engine.docHandle(document), document);
  }

  /** Answers whether the word has reached the page's file: until then the window keeps it. */
  async type(word: string): Promise<boolean> {
    const open = [...this.#editors.values()].at(-1);
    if (!open || open.isOver) return false;
    open.shadow.setText(`${open.shadow.text()}${word}\n`, ORIGIN_LOCAL_EDITOR);
    for (let waited = 0; waited < 200 && !this.read(open.path).includes(word); waited += 10) await pause(10);
    return this.read(open.path).includes(word);
  }

  async closeEditors(): Promise<void> {
    for (const handle of this.#editors.keys()) await this.#device?.engine.docClose(handle).catch(() => undefined);
    this.#editors.clear();
  }

  get isAway(): boolean {
    return this.#away !== null;
  }
  unmount(): void {
    if (this.#away || this.list().length === 0) return;
    this.#away = `${this.root}-away`;
    renameSync(join(this.root, 'Data'), this.#away);
    mkdirSync(join(this.root, 'Data'));
  }
  mount(): void {
    if (!this.#away) return;
    rmSync(join(this.root, 'Data'), { recursive: true });
    renameSync(this.#away, join(this.root, 'Data'));
    this.#away = null;
  }

  /** One round of sync. With a kill, the application dies before its n-th lasting step, and is started anew. */
  async round(kill = 0): Promise<void> {
    const device = this.#device;
    if (!device) return;
    if (kill === 0) return device.round();
    if (await killedBefore(kill, () => device.round().catch(() => undefined))) return;
    await afterDeath(() => this.stop());
    await this.start();
  }

  /** Called after each step: what changes twice is told of too, even if it is as before in the end. */
  watch(): void {
    const now = this.#standing();
    for (const path of new Set([...this.#seen.keys(), ...now.keys()])) {
      const [before, after] = [this.#seen.get(path), now.get(path)];
      if (before === after) continue;
      const isSameFile = before?.split(' ')[0] === after?.split(' ')[0];
      this.#changed.set(path, this.#changed.get(path) === true || !isSameFile);
    }
    this.#seen = now;
  }

  /** The application hears of all that changed in the folder since it last did. */
  async notice(backwards = false): Promise<void> {
    const engine = this.#device?.engine;
    if (!engine) return;
    const changed = [...this.#changed];
    this.#changed.clear();
    for (const [path, cameOrWent] of backwards ? changed.toReversed() : changed) {
      if (!this.has(path)) await engine.ingestExternalDelete(path);
      else if (cameOrWent || !this.isFolder(path)) {
        await engine.ingestExternalChange(path, cameOrWent ? 'create' : 'update');
      }
    }
    await this.rest();
  }

  /** Everything that the last step set off is over. */
  async rest(): Promise<void> {
    const turns = this.#device?.replica.state.turns;
    for (let again = 0; turns && again < 3; again++) await turns.run(() => undefined);
  }

  abs = (path: string): string => join(this.root, 'Data', path);
  stat = (path: string) => statSync(this.abs(path), { throwIfNoEntry: false });
  has = (path: string): boolean => this.stat(path) !== undefined;
  isFolder = (path: string): boolean => path === '' || this.stat(path)?.isDirectory() === true;
  read = (path: string): string => (this.has(path) && !this.isFolder(path) ? readFileSync(this.abs(path), 'utf8') : '');

  /** Each folder before what it holds. */
  list(below = ''): string[] {
    if (!this.isFolder(below) || !this.has(below)) return [];
    const names = readdirSync(this.abs(below)).filter((name) => !name.startsWith('.'));
    return names.toSorted().flatMap((name) => {
      const path = below ? `${below}/${name}` : name;
      return [path, ...(this.isFolder(path) ? this.list(path) : [])];
    });
  }
  files = (): string[] => this.list().filter((path) => !this.isFolder(path));

  makeFolder(path: string): void {
    mkdirSync(this.abs(path));
  }
  save(path: string, text: string): void {
    writeFileSync(this.abs(path), text);
  }
  /** As many editors save. */
  replace(path: string, text: string): void {
    writeFileSync(this.abs('.draft'), text);
    renameSync(this.abs('.draft'), this.abs(path));
  }
  rename(from: string, to: string): void {
    mkdirSync(dirname(this.abs(to)), { recursive: true });
    renameSync(this.abs(from), this.abs(to));
  }
  remove(path: string): void {
    rmSync(this.abs(path), { recursive: true });
  }

  #standing(): Map<string, string> {
    return new Map(
      this.list().map((path) => {
        const { ino, mtimeMs, size } = statSync(this.abs(path));
        return [path, this.isFolder(path) ? String(ino) : `${ino} ${mtimeMs} ${size}`];
      }),
    );
  }
}
