// Reads workspace files into a sandbox, and carries out what scripts wrote to them.
import { isUtf8 } from 'node:buffer';
import { parentPathOf } from '@corvelane/protocol';
import type { ToolContext } from '../../tools/context.ts';
import { writeRefusal } from '../../tools/refusals.ts';
import { applied, awaitingReview, proposes } from '../../tools/review.ts';
import type { SkillMount } from '../skill-mount.ts';
import { mountPathOf, MOUNTS_ROOT } from './places.ts';
import type { WrittenFile } from './wire.ts';

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

export class MountWriter {
  readonly #context: ToolContext;
  readonly #mounts: ReadonlyMap<string, SkillMount>;
  /** The texts that the sandbox was given or that it wrote, by their places in it: what its next change is based on. */
  readonly #served = new Map<string, string>();

  constructor(context: ToolContext, mounts: readonly SkillMount[]) {
    this.#context = context;
    this.#mounts = new Map(mounts.map((mount) => [mount.name, mount]));
  }

  /** Nothing for a place outside the mounts. */
  async read(sandboxPath: string): Promise<Uint8Array | undefined> {
    if (!sandboxPath.startsWith(`${MOUNTS_ROOT}/`)) return undefined;
    const [name = '', ...segments] = sandboxPath.slice(MOUNTS_ROOT.length + 1).split('/');
    const path = segments.join('/');
    const bytes = await this.#mounts.get(name)?.read(path);
    if (!bytes) return undefined;
    this.#context.sources.add(parentPathOf(path));
    if (isUtf8(bytes)) this.#served.set(sandboxPath, textOf(bytes));
    return bytes;
  }

  /** Answers what became of each file, for the model. */
  async write({ mount: name, path, bytes }: WrittenFile): Promise<string> {
    const where = `${mountPathOf(name)}/${path}`;
    const mount = this.#mounts.get(name);
    if (!mount) return `${where} was not written: no such mount`;
    const refused = writeRefusal(this.#context, path);
    if (refused) return `${where}: ${refused}`;
    const propose = proposes(this.#context, path);
    try {
      const told = isUtf8(bytes)
        ? await this.#writeText(mount, { where, path, text: textOf(bytes), propose })
        : await this.#writeBinary(mount, { path, bytes, propose });
      this.#context.touchedPages.add(path);
      return told;
    } catch (error) {
      return `${where} was not written: ${messageOf(error)}`;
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
