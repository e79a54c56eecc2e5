// Reads workspace files into a sandbox, and carries out what scripts wrote to them. What may be read and written is judged
// here, whatever the sandbox believes.
import { isUtf8 } from 'node:buffer';
import { parentPathOf } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import type { SkillAccess } from '../../runtime/turn/turn-parts.ts';
import type { ToolContext } from '../../tools/context.ts';
import { readRefusal, readRefusalByName, writeRefusal } from '../../tools/reach/refusals.ts';
import { applied, awaitingReview, proposes } from '../../tools/reach/review.ts';
import type { SkillMount } from '../skill-mount.ts';
import { mountPathOf, MOUNTS_ROOT } from './places.ts';
import type { WrittenFile } from './wire.ts';

/** The engine holds a file in memory on its way. */
const MOST_FILE_BYTES = 64 * 1024 * 1024;

export class MountWriter {
  readonly #context: ToolContext;
  readonly #mounts: ReadonlyMap<string, SkillMount>;
  readonly #writable: boolean;
  /** The texts that the sandbox was given or that it wrote, by their places in it: what its next change is based on. */
  readonly #served = new Map<string, string>();

  constructor({ context, mounts, writable }: Pick<SkillAccess, 'context' | 'mounts' | 'writable'>) {
    this.#context = context;
    this.#writable = writable;
    this.#mounts = new Map(mounts.map((mount) => [mount.name, mount]));
  }

  /** For listing many files. Each is judged by its real place when it is read. */
  mayList(path: string): boolean {
    return readRefusalByName(this.#context, path) === undefined;
  }

  mayWrite(mount: Pick<SkillMount, 'writable'>): boolean {
    return this.#writable && mount.writable;
  }

  /** Nothing for a place outside the mounts, or closed to the agent. */
  async read(sandboxPath: string): Promise<Uint8Array | undefined> {
    if (!sandboxPath.startsWith(`${MOUNTS_ROOT}/`)) return undefined;
    const [name = '', ...segments] = sandboxPath.slice(MOUNTS_ROOT.length + 1).split('/');
    const path = segments.join('/');
    const mount = this.#mounts.get(name);
    if (!mount || (await readRefusal(this.#context, path))) return undefined;
    if ((mount.sizes?.get(path) ?? 0) > MOST_FILE_BYTES) throw new Error(`${path} is too large for the sandbox`);
    const bytes = await mount.read(path);
    this.#context.sources.add(parentPathOf(path));
    if (isUtf8(bytes)) this.#served.set(sandboxPath, textOf(bytes));
    return bytes;
  }

  /** Answers what became of each file, for the model. */
  async write({ mount: name, path, bytes }: WrittenFile): Promise<string> {
    const where = `${mountPathOf(name)}/${path}`;
    const mount = this.#mounts.get(name);
    if (!mount) return `${where} was not written: no such mount`;
    if (!this.mayWrite(mount)) return `${where} was not written: the mount is read only`;
    const refused = await writeRefusal(this.#context, path);
    if (refused) return `${where}: ${refused}`;
    const propose = proposes(this.#context, path);
    try {
      const told = isUtf8(bytes)
        ? await this.#writeText(mount, { where, path, text: textOf(bytes), propose })
        : await this.#writeBinary(mount, { path, bytes, propose });
      this.#context.touchedPages.add(path);
      return told;
    } catch (error) {
      return `${where} was not written: ${reasonOf(error)}`;
    }
  }

  async #writeText(
    mount: SkillMount,
    { where, ...change }: { where: string; path: string; text: string; propose: boolean },
  ): Promise<string> {
    const basedOn = this.#served.get(where);
    const { checkpointId, actor } = await mount.write({ ...change, ...(basedOn !== undefined && { basedOn }) });
    this.#served.set(where, change.text);
    const by = `${change.path} through the ${mount.name} mount as ${actor.id} (checkpoint ${checkpointId}).`;
    return change.propose ? awaitingReview(`Proposed a write to ${by}`) : applied(`Wrote ${by}`);
  }

  async #writeBinary(
    mount: SkillMount,
    change: { path: string; bytes: Uint8Array; propose: boolean },
  ): Promise<string> {
    const { actor } = await mount.writeBinary(change);
    return applied(`Wrote ${change.path} as an attachment through the ${mount.name} mount as ${actor.id}.`);
  }
}

const textOf = (bytes: Uint8Array): string => Buffer.from(bytes).toString('utf8');
