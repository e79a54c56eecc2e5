/**
 * All that works for an open workspace, in the order in which it starts; it ends in reverse. Each may use those before
 * it while it starts, and all of them afterwards. Their code is loaded one by one, since windows are answered meanwhile.
 */
export const workspaceServices = {
  connectors: async () => (await import('./services/connectors/service.ts')).connectors,
  programs: async () => (await import('./services/programs/service.ts')).programs,
  models: async () => (await import('./services/models/service.ts')).models,
  cloud: async () => (await import('./services/cloud/sync.ts')).cloud,
  plugins: async () => (await import('./services/plugins/service.ts')).plugins,
  themes: async () => (await import('./services/themes/service.ts')).themes,
  personalFolder: async () => (await import('./services/cloud/personal-folder.ts')).personalFolder,
  settings: async () => (await import('./services/settings/service.ts')).settings,
  skills: async () => (await import('./services/skills/service.ts')).skills,
  threadSync: async () => (await import('./services/cloud/thread-sync.ts')).threadSync,
  threads: async () => (await import('./services/agents/service.ts')).threads,
  orchestrator: async () => (await import('./services/agents/service.ts')).orchestrator,
  cloudTurns: async () => (await import('./services/cloud/cloud-turns.ts')).cloudTurns,
  tasks: async () => (await import('./services/tasks/service.ts')).tasks,
  projects: async () => (await import('./services/projects/service.ts')).projects,
  registrations: async () => (await import('./services/cloud/registrations/service.ts')).registrations,
  templates: async () => (await import('./services/templates/service.ts')).templates,
};
