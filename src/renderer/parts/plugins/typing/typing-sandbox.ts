// Loaded for the first plugin that does something while a person types.
import variant from '@jitl/quickjs-singlefile-browser-release-sync';
import {
  bootHere,
  IDLE_SUSPEND_MS,
  isVmLimitError,
  type Json,
  PluginHost,
  type PluginInstance,
  RENDERER_HOOK_BUDGET_MS,
  RENDERER_LIMITS,
} from '@corvelane/plugin-host';
import { CvlError } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { OnTypeRequest } from '../../editor/options.ts';
import { TYPING_PRELUDE_SOURCE } from './prelude.ts';

interface Surroundings {
  /** What the plugin's other half told this one, as JSON. */
  contextOf: (pluginId: string, key: string) => string | undefined;
  /** The plugin took too much too often, and does not run any more. */
  onDisable: (pluginId: string) => void;
}

/** Runs the editor scripts of plugins, which answer within the keystroke. */
export class TypingSandbox {
  readonly #around: Surroundings;
  readonly #host: PluginHost<PluginInstance>;
  /** The text around the cursor, for the plugin that is being asked. */
  #shown: { pluginId: string; text: string } | null = null;

  constructor(around: Surroundings) {
    this.#around = around;
    this.#host = new PluginHost(
      {
        log: ({ pluginId, level, text }) => console[level](`[plugin:${pluginId}] ${text}`),
        onDisable: around.onDisable,
      },
      bootHere(async () => variant),
    );
  }

  /** Fails when the plugin is not `wanted` any more once it is ready. */
  async boot(pluginId: string, script: string, wanted: () => boolean): Promise<void> {
    const source = `${TYPING_PRELUDE_SOURCE}\n${script}`;
    const verify = async (): Promise<void> => {
      if (!wanted()) throw new Error('the plugin changed while it was starting');
    };
    await this.#host.boot(pluginId, source, RENDERER_LIMITS, {}, verify, {
      editorText: () => {
        if (this.#shown?.pluginId === pluginId) return this.#shown.text;
        throw new CvlError('no page is open for this plugin to read', 'permission-denied');
      },
      editorContext: ([key]) => {
        if (typeof key === 'string') return this.#around.contextOf(pluginId, key) ?? null;
        throw new CvlError('cvl.editor.context expects a key', 'marshal-type');
      },
    });
  }

  isRunning(pluginId: string): boolean {
    return this.#host.get(pluginId)?.suspended === false;
  }

  onType(pluginId: string, { window, cursor, change }: OnTypeRequest): Json {
    this.#shown = { pluginId, text: window.text };
    try {
      const answer = this.#host
        .get(pluginId)
        ?.callExportSync('__onType', [{ window, cursor, change }], RENDERER_HOOK_BUDGET_MS.onType);
      return answer ?? null;
    } finally {
      this.#shown = null;
    }
  }

  stop(pluginId: string): void {
    this.#host.get(pluginId)?.suspend();
  }

  /** Forgets what the plugin did wrong. */
  giveNewStart(pluginId: string): void {
    this.#host.clearStrikes(pluginId);
  }

  stopIdle(): void {
    this.#host.suspendIdle(IDLE_SUSPEND_MS);
  }

  end(): void {
    this.#host.disposeAll();
  }
}

/** It took too much, which counts against the plugin by itself. */
export const tookTooMuch = isVmLimitError;
