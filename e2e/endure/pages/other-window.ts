import { setTimeout as pause } from 'node:timers/promises';
import type { EngineClient, RpcPort } from '@corvelane/protocol';
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { engineContract } from '@corvelane/protocol/ipc/contract/engine';
import { openInEditor, type SecondEditor } from '../second-editor.ts';

/** An engine that ends meanwhile answers nothing. */
const PATIENCE_MS = 1000;

/** What a second window has open. It is gone with its engine, and with the first window, through which it reaches it. */
export class OtherWindow {
  readonly #openPort: () => Promise<RpcPort>;
  readonly #editors = new Map<string, SecondEditor>();
  #reached: Promise<{ ask: EngineClient; port: RpcPort }> | null = null;

  constructor(openPort: () => Promise<RpcPort>) {
    this.#openPort = openPort;
  }

  /** Types at the end of a page, or wherever it is told. Answers the text there before, once the engine has heard of the word. */
  async type(path: string, word: string, at?: number): Promise<string> {
    const { ask, port } = await (this.#reached ??= this.#reach());
    let editor = this.#editors.get(path);
    if (!editor) {
      editor = await openInEditor({ ask, port }, path);
      this.#editors.set(path, editor);
    }
    const before = editor.text();
    editor.type(word, at);
    await ask['tag.list']({});
    return before;
  }

  /** Waits for an answer that takes the engine no time of its own: as long as it is late with everything. */
  async answer(): Promise<void> {
    const { ask } = await (this.#reached ??= this.#reach());
    await Promise.race([ask['tag.list']({}), pause(PATIENCE_MS)]);
  }

  async leave(): Promise<void> {
    const editors = [...this.#editors.values()];
    this.#editors.clear();
    await Promise.all(editors.map((editor) => editor.close()));
  }

  isGone(): void {
    this.#editors.clear();
    this.#reached = null;
  }

  /** What it shows of pages that are in their files. */
  shown(): { path: string; text: string }[] {
    const editors = [...this.#editors.values()].filter((editor) => editor.place() === 'here');
    return editors.map((editor) => ({ path: editor.path(), text: editor.text() }));
  }

  async #reach(): Promise<{ ask: EngineClient; port: RpcPort }> {
    const port = await this.#openPort();
    return { ask: rpcClientOf(engineContract, port), port };
  }
}
