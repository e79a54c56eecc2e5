// Everything that a window, or code inside the engine, can ask of the engine.
import type { Client, Handlers } from '../rpc.ts';
import { agentMethods } from './agents.ts';
import { artifactMethods } from './artifacts.ts';
import { catalogMethods } from './catalogs.ts';
import { cloudMethods, personalFolderMethods } from './cloud.ts';
import { connectorMethods } from './connectors.ts';
import { externalAgentMethods } from './external-agents.ts';
import { fileMethods, folderMethods } from './files.ts';
import { historyMethods } from './history.ts';
import { importMethods } from './imports.ts';
import { incomingFileMethods } from './incoming-files.ts';
import { liveDocumentMethods } from './live-documents.ts';
import { pageMethods } from './pages.ts';
import { installMethods, pluginMethods } from './plugins.ts';
import { projectMethods } from './projects.ts';
import { registrationMethods } from './registrations.ts';
import { routineMethods } from './routines.ts';
import { runActionMethods } from './run-actions.ts';
import { searchMethods } from './search.ts';
import { settingsMethods } from './settings.ts';
import { memoryMethods, skillMethods } from './skills.ts';
import { taskMethods } from './tasks.ts';
import { templateMethods } from './templates.ts';
import { themeMethods } from './themes.ts';
import { runMethods, threadMethods } from './threads.ts';
import { trashMethods } from './trash.ts';
import { workspaceMethods } from './workspace.ts';

/**
 * Merges the theme tables into one flat table keyed by full method name. A later spread silently
 * replaces an earlier entry of the same name, so names must be unique across tables;
 * `engine.test.ts` compares both sides. The prefix does not tell which table a method is from:
 * `agent.list` comes from `agentMethods`, `agent.library` from `catalogMethods`.
 */
export const engineContract = {
  ...workspaceMethods,
  ...pageMethods,
  ...artifactMethods,
  ...fileMethods,
  ...folderMethods,
  ...trashMethods,
  ...incomingFileMethods,
  ...searchMethods,
  ...historyMethods,
  ...liveDocumentMethods,
  ...settingsMethods,
  ...importMethods,
  ...catalogMethods,
  ...cloudMethods,
  ...personalFolderMethods,
  ...agentMethods,
  ...externalAgentMethods,
  ...threadMethods,
  ...runMethods,
  ...runActionMethods,
  ...routineMethods,
  ...taskMethods,
  ...registrationMethods,
  ...projectMethods,
  ...memoryMethods,
  ...skillMethods,
  ...themeMethods,
  ...installMethods,
  ...pluginMethods,
  ...connectorMethods,
  ...templateMethods,
};

/**
 * Taken from the value, so a method added to a theme table reaches the types below without further
 * edits.
 */
export type EngineContract = typeof engineContract;
/**
 * The union of the literal names, such as `'agent.run'`, so a misspelt method fails to compile.
 */
export type EngineMethod = keyof EngineContract;
/**
 * The calling side, as `rpcClientOf` returns it for this contract.
 */
export type EngineClient = Client<EngineContract>;
/**
 * The answering side, which `serveRpc` takes together with the contract.
 */
export type EngineHandlers = Handlers<EngineContract>;
