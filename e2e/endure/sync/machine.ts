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
  /** What the application was last told of the folder. */
  #told = new Map<string, string>();

  constructor(cloud: StandInCloud, workspace: CloudWorkspace) {
    this.#cloud = cloud;
    this.#workspace = workspace;
  }

  get device(): Device | null {
    return this.#device;
  }

  async start(): Promise<void> {
    if (this.#device) return;
    this.#device = await openDevice(this.#cloud, this.#workspace, { root: this.root });
    this.#told = this.#standing();
  }

  async stop(): Promise<void> {
    await this.#device?.abandon();
    this.#device = null;
  }

  async end(): Promise<void> {
    await this.stop();
    rmSync(this.root, { recursive: true, force: true });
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

  /** The application hears of all that changed in the folder since it last did. */
  async notice(backwards = false): Promise<void> {
    const device = this.#device;
    if (!device) return;
    const standing = this.#standing();
    const changed = [...new Set([...this.#told.keys(), ...standing.keys()])].filter(
      (path) => this.#told.get(path) !== standing.get(path),
    );
    const before = this.#told;
    this.#told = standing;
    for (const path of backwards ? changed.toReversed() : changed) {
      if (!standing.has(path)) await device.engine.ingestExternalDelete(path);
      else await device.engine.ingestExternalChange(path, before.has(path) ? 'update' : 'create');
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
        return [path, this.isFolder(path) ? `folder ${ino}` : `${ino} ${mtimeMs} ${size}`];
      }),
    );
  }
}
