import { homedir } from 'node:os';
import { join, sep } from 'node:path';
import type { Connector } from '@corvelane/protocol';
import { OWN_RUNTIME, SERVERS_PLACEHOLDER } from '@corvelane/protocol/model/connectors/own-programs';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { PluginLaunch } from './plugin-gate.ts';
import { FilledSecrets } from './secrets.ts';
import { ConnectorSessionError, mustReconnect } from './session-error.ts';

/** Stands for the folder that the connector's own program lies in. */
export const OWN_FOLDER = '${__dirname}';

export interface ProgramPlaces {
  /** Holds the unpacked bundles, each in a folder of its connector's id. */
  readonly connectorsDir: string;
  /** Holds the application's own connector programs. */
  readonly builtInServersDir: string;
  readonly nodeExecPath: string;
}

export interface ProgramStart {
  readonly command: string;
  readonly args: readonly string[];
  /** Added to the few variables that every program gets. */
  readonly env: Readonly<Record<string, string>>;
  readonly cwd?: string | undefined;
}

/** How a connector's program starts on this computer. */
export function programStart(
  connector: Connector,
  places: ProgramPlaces,
  launch: PluginLaunch | null,
  secrets: FilledSecrets,
): ProgramStart {
  const { id, name, args = [], env = {}, bundle, secrets: declared = [] } = connector;
  const template = launch?.command ?? connector.command;
  if (!template) throw new ConnectorSessionError(`${name} has no command configured for stdio`);

  const ownFolder = launch?.cwd ?? (places.connectorsDir && `${places.connectorsDir}/${id}`);
  const placed = (text: string): string =>
    (bundle ? withPersonsFolders(text) : text)
      .replaceAll(OWN_FOLDER, (placeholder) => ownFolder || placeholder)
      .replaceAll(SERVERS_PLACEHOLDER, (placeholder) => places.builtInServersDir || placeholder);
  const command = bundle ? placed(template) : template;
  // Other programs on this computer can read arguments, so only a bundle, which was written that way, gets secrets there.
  const filledArgs = args.map((text) => secrets.fill(placed(text), bundle ? declared : []));
  const filledEnv = secrets.fillAll(mapValues(env, placed));
  if (filledArgs.includes(null) || Object.keys(filledEnv).length < Object.keys(env).length) {
    throw mustReconnect(connector);
  }
  return {
    command: command === OWN_RUNTIME ? places.nodeExecPath : command,
    args: filledArgs as string[],
    // Compiled files beside its scripts would make another package of it than the person approved.
    env: launch ? { PYTHONDONTWRITEBYTECODE: '1', ...filledEnv } : filledEnv,
    cwd: launch?.cwd,
  };
}

/** Bundles are written for every computer, and name its places so. */
function withPersonsFolders(text: string): string {
  const home = homedir();
  const places: Readonly<Record<string, string>> = {
    HOME: home,
    DESKTOP: join(home, 'Desktop'),
    DOCUMENTS: join(home, 'Documents'),
    DOWNLOADS: join(home, 'Downloads'),
    pathSeparator: sep,
    '/': sep,
  };
  return text.replace(/\$\{(\w+|\/)\}/g, (placeholder, name: string) => ownEntry(places, name) ?? placeholder);
}

const mapValues = (texts: Readonly<Record<string, string>>, change: (text: string) => string): Record<string, string> =>
  Object.fromEntries(Object.entries(texts).map(([key, text]) => [key, change(text)]));
