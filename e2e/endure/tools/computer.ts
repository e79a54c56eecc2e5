/*
 * Stands in for the desktop shell around an engine that can quit, be killed and start again. It
 * runs the real plugin part of the main process on a small shell object, passes messages between
 * that part and the current engine, and answers for the person. `allow` grants a plugin what it
 * asks for and notes the commands it may run; `start` sends those consents to each new engine, so
 * a permission outlives the engine it was given in.
 */
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { PROTOCOL_VERSION, type EngineClient } from '@corvelane/protocol';
import { stdioCommandHash } from '@corvelane/protocol/model/connectors/command-hash';
import { grantedCapabilitiesOf } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { MainToWorkerMessage } from '@corvelane/shared/engine-messages';
import { openKeptConnectors } from '../../../src/main/connectors/kept-connectors.ts';
import { pluginPart } from '../../../src/main/plugins/plugin-part.ts';
import { codecWith } from '../../../src/main/secrets/codec.ts';
import { secretsVault } from '../../../src/main/secrets/vault.ts';
import type { Shell } from '../../../src/main/shell.ts';
import { noSecrets, type RunningEngine, startEngine } from '../../../src/workers/test/running-engine.ts';

/** What the shell and its window do for plugins: it keeps what the person has allowed, from one engine to the next. */
export class Computer {
  readonly #root: string;
  readonly #modelsAt: string;
  readonly #part: ReturnType<typeof pluginPart>;
  /**
   * Filled by the plugin part in the constructor; `decide` calls these handlers in place of a
   * window.
   */
  readonly #answers = new Map<string, (caller: null, args: unknown[]) => Promise<unknown>>();
  #consents: { connectorId: string; commandHash: string }[] = [];
  engine: RunningEngine | null = null;
  /** The window, which a new engine gets anew. */
  ask: EngineClient | null = null;

  constructor(root: string, modelsAt: string) {
    this.#root = root;
    this.#modelsAt = modelsAt;
    // Looks up the engine at each call, so the same plugin part reaches whichever one is running.
    // With none, the message is dropped.
    const post = (message: MainToWorkerMessage): void => this.engine?.child.post(message);
    const userData = `${root}-own`;
    const vault = secretsVault(join(userData, 'secrets.json'), codecWith(randomBytes(32)));
    // The cast hides that this is only a piece of a shell: code that reaches for another member
    // finds undefined.
    const shell = {
      userData,
      workspace: { path: root, pinned: false },
      vault,
      connectors: openKeptConnectors(vault, join(userData, 'connectors.json')),
      engine: { post },
      pushSecrets: async () => this.#pushSecrets(),
    } as Partial<Shell> as Shell;
    this.#part = pluginPart(shell);
    this.#part.channels!({ answer: (channel: string, answer: never) => this.#answers.set(channel, answer) } as never);
  }

  async start(): Promise<void> {
    if (this.engine) return;
    const engine = startEngine({ root: this.#root });
    // Set before the secrets go out, since `#pushSecrets` posts to this field and would otherwise
    // reach nobody.
    this.engine = engine;
    engine.child.onMessage((message) => this.#part.engineMessage!(message));
    this.#pushSecrets();
    await this.#part.engineStarted!();
    this.ask = (await engine.window()).ask;
  }

  /** It may save what it holds, or dies at once. */
  async end(how: 'quit' | 'kill'): Promise<void> {
    const { engine } = this;
    // Cleared before the wait, so that nothing more is posted to an engine that is on its way out.
    [this.engine, this.ask] = [null, null];
    if (how === 'quit') engine?.child.post({ type: 'shutdown' });
    else engine?.child.kill();
    // Waits for the process to be gone, so a following `start` does not put a second engine on the
    // same folder.
    await engine?.child.ended;
  }

  /** As the window asks the shell. */
  decide = async (channel: 'plugin.grant' | 'plugin.revoke' | 'plugin.setDisabled', asked: object): Promise<void> => {
    await this.#answers.get(channel)!(null, [asked]);
  };

  /** The person allows all that the installed plugin asks for, also its program. */
  async allow(pluginId: string): Promise<void> {
    const { ask } = this;
    const row = (await ask?.['plugins.list']({}))?.plugins.find(({ name }) => name === pluginId);
    // Without a running engine, or for a plugin that is missing or has no manifest or fingerprint,
    // nothing is allowed.
    if (!ask || !row?.manifest || row.fingerprint === undefined) return;
    const { permissions = {} } = row.manifest;
    const { workspaceId } = await ask['workspace.open']({ path: '', protocolVersion: PROTOCOL_VERSION });
    const { fingerprint } = row;
    const capabilities = grantedCapabilitiesOf(permissions);
    await this.decide('plugin.grant', {
      grant: { pluginId, fingerprint, userId: 'ada', workspaceId, capabilities },
      approvedPermissions: permissions,
    });
    const { connectors } = await ask['connector.list']({});
    // Replaces all earlier consents with the commands listed now. The hash covers command,
    // arguments and environment, so a connector that changes one of them needs `allow` again.
    this.#consents = connectors.flatMap(({ connector }) => {
      if (connector?.command === undefined) return [];
      const { id: connectorId, command, args, env } = connector;
      return [{ connectorId, commandHash: stdioCommandHash(command, args, env) }];
    });
    this.#pushSecrets();
  }

  /**
   * Sends the whole state each time, so it can be repeated at will and the engine gets the latest
   * consents.
   */
  #pushSecrets(): void {
    this.engine?.child.post({
      ...noSecrets,
      type: 'secrets',
      providerKeys: { openai: 'key' },
      providerBaseUrls: { openai: this.#modelsAt },
      consentedCommands: this.#consents,
    });
  }

  file = (path: string): string => join(this.#root, path);
}
