import type { EngineHandlers } from '@corvelane/protocol';
import { Ending } from '@corvelane/shared/ending';
import type { HandlerFamily, Workspace } from './workspace.ts';

/** The answers to all windows, made for the first of them. */
export class HandlerTable {
  #started = new Ending();
  #handlers: Promise<Partial<EngineHandlers>> | null = null;

  handlers(families: readonly HandlerFamily[], workspace: Workspace): Promise<Partial<EngineHandlers>> {
    this.#handlers ??= this.#build(families, workspace);
    return this.#handlers;
  }

  async end(): Promise<void> {
    await this.#handlers?.catch(() => null);
    await this.#started.run();
  }

  async #build(families: readonly HandlerFamily[], workspace: Workspace): Promise<Partial<EngineHandlers>> {
    try {
      const tables: Partial<EngineHandlers>[] = [];
      // oxlint-disable-next-line no-await-in-loop -- one may use what the one before it started
      for (const family of families) tables.push(await family(workspace, this.#started));
      return Object.assign({}, ...tables) as Partial<EngineHandlers>;
    } catch (error) {
      // The next window has it built anew, and nothing may run twice by then: scheduled work costs money.
      await this.#started.run();
      this.#started = new Ending();
      this.#handlers = null;
      throw error;
    }
  }
}
