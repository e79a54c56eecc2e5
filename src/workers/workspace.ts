import type { Engine } from '@corvelane/core/engine/engine';
import type { EngineHandlers } from '@corvelane/protocol';
import type { Ending } from '@corvelane/shared/ending';
import type { Models } from './models.ts';
import type { Secrets } from './secrets.ts';
import type { CloudSync, Connectors, ExternalAgents, PersonalFolder, Plugins, StartSettings } from './services.ts';

/** An open workspace and all that serves it. */
export interface Workspace {
  readonly settings: StartSettings;
  readonly secrets: Secrets;
  readonly engine: Engine;
  readonly sync: CloudSync;
  readonly models: Models;
  readonly plugins: Plugins;
  readonly connectors: Connectors;
  readonly externalAgents: ExternalAgents;
  /** Nothing, when it could not be opened. */
  readonly personalFolder: Promise<PersonalFolder | null>;
  /** What windows can ask for. Made for the first one. */
  readonly handlers: () => Promise<Partial<EngineHandlers>>;
}

/** Answers some of what windows ask. What it starts for that, such as a scheduler, it adds to the ending. */
export type HandlerFamily = (
  workspace: Workspace,
  ending: Ending,
) => Partial<EngineHandlers> | Promise<Partial<EngineHandlers>>;
