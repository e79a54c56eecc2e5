import type { Service } from '../../workspace/workspace.ts';

/** This build has no projects. One that has tells the orchestrator of them. */
export const projects: Service = { handlers: () => ({ 'project.list': () => ({ projects: [] }) }) };
