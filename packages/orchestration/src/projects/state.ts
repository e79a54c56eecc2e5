import type { ThreadStore } from '@corvelane/agents';
import type { Orchestrator } from '@corvelane/agents/orchestrator/orchestrator';
import { ProjectStore } from '@corvelane/agents/tools/projects/store';
import type { Actor, EngineClient, EngineEvent, Persona, Project, Task } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { type Emitter, type KeyedMutex, keyedMutex } from '@corvelane/storage';
import type { Clock } from '../clock.ts';
import type { SchedulerForProjects } from '../scheduler/attachments.ts';
import { ProjectList } from './project-list.ts';

/** The part of a workspace's engine in which projects live. */
export interface ProjectEngine {
  readonly events: Emitter<EngineEvent>;
  readonly files: { exists(path: string): Promise<boolean> };
  /** Puts a file into a folder under the first free form of its name. */
  fileAdd(folder: string, name: string, bytes: Uint8Array): Promise<string>;
}

/** What projects stand on. */
export interface ProjectServices {
  readonly engine: ProjectEngine;
  readonly orchestrator: Orchestrator;
  readonly scheduler: SchedulerForProjects;
  /** As whom the person's decisions are written. */
  readonly person: Actor;
  readonly clock: Clock;
  tasks(): Promise<readonly Task[]>;
}

/** Everything that projects know beside what is on the disk. The functions beside this file work on it. */
export interface ProjectsState extends ProjectServices {
  readonly client: EngineClient;
  readonly threads: ThreadStore;
  readonly store: ProjectStore;
  readonly list: ProjectList;
  /** By project: whatever changes what it is up to. */
  readonly locks: KeyedMutex;
  /** Projects that hear events. */
  readonly listening: Set<string>;
  /** Projects with every item ticked, of which others have been told. */
  readonly completed: Set<string>;
  /** Runs of threads whose review is about to start, and why others could not. */
  readonly reviewsStarting: Set<string>;
  readonly failedReviews: Map<string, readonly string[]>;
}

export function newState(services: ProjectServices): ProjectsState {
  const { client, store: threads } = services.orchestrator;
  const store = new ProjectStore(client);
  return {
    ...services,
    client,
    threads,
    store,
    list: new ProjectList(store),
    locks: keyedMutex(),
    listening: new Set(),
    completed: new Set(),
    reviewsStarting: new Set(),
    failedReviews: new Map(),
  };
}

export const nowOf = ({ clock }: Pick<ProjectsState, 'clock'>): Date => new Date(clock.now());

export const tellOf = ({ engine }: ProjectsState, projectId: string): void =>
  engine.events.emit({ type: 'project.updated', projectId });

export async function projectOf({ list }: ProjectsState, id: string): Promise<Project> {
  const project = await list.find(id);
  if (!project) throw new Error(`project not found: ${id}`);
  return project;
}

export const coordinatorIdOf = ({ coordinator }: Pick<Project, 'coordinator'>): string => coordinator ?? ASSISTANT_ID;

export function coordinatorOf(project: Pick<Project, 'coordinator'>, personas: readonly Persona[]): Persona {
  const id = coordinatorIdOf(project);
  const persona = personas.find((one) => one.id === id);
  if (!persona) throw new Error(`The coordinator of this project no longer exists: ${id}`);
  return persona;
}
