import { orchestrator, threads } from './services/agents/service.ts';
import { cloudTurns } from './services/cloud/cloud-turns.ts';
import { personalFolder } from './services/cloud/personal-folder.ts';
import { registrations } from './services/cloud/registrations/service.ts';
import { cloud } from './services/cloud/sync.ts';
import { threadSync } from './services/cloud/thread-sync.ts';
import { connectors } from './services/connectors/service.ts';
import { models } from './services/models/service.ts';
import { plugins } from './services/plugins/service.ts';
import { programs } from './services/programs/service.ts';
import { projects } from './services/projects/service.ts';
import { settings } from './services/settings/service.ts';
import { skills } from './services/skills/service.ts';
import { tasks } from './services/tasks/service.ts';
import { templates } from './services/templates/service.ts';
import { themes } from './services/themes/service.ts';
import { watcher } from './services/watcher.ts';

/**
 * All that works for an open workspace, in the order in which it starts; it ends in reverse. Each may use those before
 * it while it starts, and all of them afterwards.
 */
export const workspaceServices = {
  connectors,
  programs,
  models,
  watcher,
  cloud,
  plugins,
  themes,
  personalFolder,
  settings,
  skills,
  threadSync,
  threads,
  orchestrator,
  cloudTurns,
  tasks,
  projects,
  registrations,
  templates,
};
