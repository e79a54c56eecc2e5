// Files that a program reads through us: as much of the workspace as our own read tool would show the agent.
import { isAbsolute, relative, sep } from 'node:path';
import { RequestError, type ReadTextFileRequest, type ToolCallUpdate } from '@agentclientprotocol/sdk';
import { errorCode, FILE_NOT_FOUND, NO_TEXT, parentPathOf, toPublicPath } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import type { ToolContext } from '../../tools/context.ts';
import { workspacePage } from '../../tools/files/read-file.ts';
import { readRefusal } from '../../tools/reach/refusals.ts';

const NO_TEXT_FILE_CODES = new Set<string | undefined>(['ENOENT', 'ENOTDIR', 'EISDIR', FILE_NOT_FOUND, NO_TEXT]);
const READ_FAILURES_LISTED = 3;

export class ScopedReads {
  /** Where the program looks when it names no place. */
  cwd = '';
  readonly #context: ToolContext;
  readonly #workspaceRoot: string;
  readonly #warn: (sentence: string) => void;
  readonly #failed = new Set<string>();

  constructor(context: ToolContext, workspaceRoot: string, warn: (sentence: string) => void) {
    this.#context = context;
    this.#workspaceRoot = workspaceRoot;
    this.#warn = warn;
  }

  /** Fails as the protocol has it. */
  read = async ({ path: asked, line, limit }: ReadTextFileRequest): Promise<string> => {
    const path = workspacePathAt(this.#workspaceRoot, asked);
    if (path === undefined) throw invalid(`Access denied: ${asked} is outside this workspace.`);
    const refused = await readRefusal(this.#context, path);
    if (refused) throw invalid(refused);
    const from = line ?? undefined;
    const to = limit ? (from ?? 1) + limit - 1 : undefined;
    try {
      return await workspacePage(this.#context, path, { from, to }, asked);
    } catch (error) {
      this.#note(asked, reasonOf(error));
      const code = errorCode(error);
      if (NO_TEXT_FILE_CODES.has(code)) throw RequestError.resourceNotFound(asked);
      throw new RequestError(-32603, reasonOf(error), { code: code ?? 'internal' });
    }
  };

  /** Some programs also read by themselves, and what they learn there comes from these folders. */
  noteOwn({ kind, locations }: Pick<ToolCallUpdate, 'kind' | 'locations'>): void {
    if (kind !== 'read' && kind !== 'search') return;
    for (const place of locations?.length ? locations.map(({ path }) => path) : [this.cwd]) {
      const path = place === this.#workspaceRoot ? '' : workspacePathAt(this.#workspaceRoot, place);
      if (path !== undefined) this.#context.sources.add(kind === 'read' ? parentPathOf(path) : path);
    }
  }

  /** The person is told of a few by name, and how many more there were. */
  tellOfOthers(agentLabel: string): void {
    const more = this.#failed.size - READ_FAILURES_LISTED;
    if (more > 0) this.#warn(`${more} more paths ${agentLabel} asked for could not be read.`);
  }

  #note(path: string, reason: string): void {
    if (this.#failed.has(path)) return;
    this.#failed.add(path);
    if (this.#failed.size <= READ_FAILURES_LISTED) this.#warn(`${path} could not be read: ${reason}`);
  }
}

const invalid = (message: string): RequestError => new RequestError(-32602, message);

/** The workspace path of a file that a program names by its place on disk. */
function workspacePathAt(workspaceRoot: string, path: string): string | undefined {
  const inside = isAbsolute(path) ? relative(workspaceRoot, path) : '';
  if (!inside || inside.startsWith('..') || isAbsolute(inside)) return undefined;
  return toPublicPath(inside.split(sep).join('/'));
}
