import type { Engine } from '@corvelane/core/engine/engine';
import type { Actor, EngineClient, EngineHandlers } from '@corvelane/protocol';
import type { Ending } from '@corvelane/shared/ending';
import type { InitMessage, WorkerSecrets } from '@corvelane/shared/engine-messages';
import type { workspaceServices } from '../services.ts';
import type { Secrets } from '../shell/secrets.ts';
import type { ShellMessages } from '../shell/messages.ts';

/** What the shell told at the start, without what it may replace at any time. */
export type StartSettings = Omit<InitMessage, keyof WorkerSecrets | 'type'>;

/** What is there before the first service. */
export interface OpenedFolder {
  readonly start: StartSettings;
  readonly shell: ShellMessages;
  readonly secrets: Secrets;
  readonly engine: Engine;
  /** As whom everything the person does is recorded. One object for all, since its name follows the profile. */
  readonly person: Actor;
  /** For agents and scheduled work: asks what windows ask, and is answered the same. */
  readonly client: EngineClient;
}

export type Services = typeof workspaceServices;
type Running = {
  readonly [Name in keyof Services]: Awaited<ReturnType<Services[Name]>> extends Service<infer T> ? T : never;
};

/** An open workspace, with every service of the list under its name. */
export interface Workspace extends OpenedFolder, Running {}

/** Lives as long as the workspace. `T` is what the others find under its name. */
export interface Service<T = void> {
  /**
   * Whatever it starts it adds to the ending in the same line. Windows wait until all services have started, so what
   * takes long, such as a network, is not waited for here.
   */
  readonly start?: (workspace: Workspace, ending: Ending) => T | Promise<T>;
  /** What it answers to windows and agents. By now every service is there. */
  readonly handlers?: (workspace: Workspace) => Partial<EngineHandlers>;
}
