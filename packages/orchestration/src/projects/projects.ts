import { AsyncLocalStorage } from 'node:async_hooks';
import type { ProjectConversations } from '@corvelane/agents/orchestrator/services';
import type {
  AgentRun,
  AttachmentUpload,
  DoneItemOp,
  EngineEvent,
  Persona,
  Project,
  ProjectCreateInput,
  ProjectDetail,
  ProjectListItem,
  ProjectSettings,
  Task,
  ThreadMeta,
} from '@corvelane/protocol';
import { definitionOfDonePath, isMachineryPath } from '@corvelane/protocol';
import { inBackground } from '../background.ts';
import type { ScheduledProjects } from '../scheduler/projects.ts';
import { createProject, keepAttachments } from './creating.ts';
import {
  deleteProject,
  editItems,
  pauseProject,
  resumeProject,
  settle,
  stopIfPaused,
  updateProject,
} from './lifecycle.ts';
import { mayGoOn, resting } from './limits.ts';
import { deliverFollowUp, listenToAll } from './listening.ts';
import { reviewThread } from './reviews.ts';
import { newState, type ProjectServices, type ProjectsState, tellOf } from './state.ts';
import { describeProject, listProjects } from './summaries.ts';
import { startThread } from './threads.ts';
import { projectOfConversation, projectOfTask } from './turns.ts';

/** Folders in which agents work by themselves towards a list of what is to be done. */
export class Projects implements ScheduledProjects, ProjectConversations {
  readonly #state: ProjectsState;
  #stop: () => void = () => undefined;

  constructor(services: ProjectServices) {
    this.#state = newState(services);
  }

  /** From now on the scheduler and the agents know of projects. */
  start(): void {
    const { engine, orchestrator, scheduler } = this.#state;
    // A conversation that it wakes is none of the work that the event came from.
    this.#stop = engine.events.on(AsyncLocalStorage.bind((event: EngineEvent) => this.#hear(event)));
    scheduler.attachProjects(this);
    orchestrator.attachProjects(this);
  }

  stop = (): void => this.#stop();

  #hear(event: EngineEvent): void {
    const { list } = this.#state;
    if (event.type === 'run.updated') this.#followRun(event.run);
    else if (event.type === 'tree.changed') list.markStale();
    else if (event.type === 'page.changed' && !isMachineryPath(event.path)) {
      list.markStale();
      inBackground(this.#followChecklist(event.path), 'whether a project is done could not be told');
    }
  }

  #followRun(run: AgentRun): void {
    const state = this.#state;
    const { projectId, status } = run;
    if (projectId !== undefined) tellOf(state, projectId);
    if (status === 'running') inBackground(stopIfPaused(state, run), 'a run of a paused project goes on');
    else if (projectId !== undefined) {
      inBackground(this.#settle(projectId), 'whether a project is done could not be told');
    }
  }

  /** Whoever ticked an item, in whatever way. */
  async #followChecklist(path: string): Promise<void> {
    if (!path.endsWith(definitionOfDonePath(''))) return;
    const project = (await this.#state.list.projects()).find(({ folder }) => definitionOfDonePath(folder) === path);
    if (project) await this.#settle(project.id);
  }

  #settle = (id: string): Promise<void> => this.#state.locks.run(id, () => settle(this.#state, id));

  // What the person does
  list = (): Promise<ProjectListItem[]> => listProjects(this.#state);
  get = (id: string): Promise<ProjectDetail> => describeProject(this.#state, id);
  create = (input: ProjectCreateInput, attachments: readonly AttachmentUpload[]): Promise<Project> =>
    createProject(this.#state, input, attachments);
  update = (id: string, settings: ProjectSettings, began?: ProjectSettings): Promise<void> =>
    updateProject(this.#state, id, settings, began);
  pause = (id: string): Promise<void> => pauseProject(this.#state, id);
  resume = (id: string): Promise<void> => resumeProject(this.#state, id);
  delete = (id: string): Promise<void> => deleteProject(this.#state, id);
  items = (id: string, op: DoneItemOp): Promise<void> => editItems(this.#state, id, op);
  /** Hands work out as the coordinator would. Answers the conversation in which it began here. */
  startThread = (id: string, work: { title: string; prompt: string; agent?: string | undefined }) =>
    startThread(this.#state, id, work);
  /** Files that the person sends to a coordinator belong to its project. */
  async attach(id: string, attachments: readonly AttachmentUpload[]): Promise<void> {
    const project = await this.#state.list.find(id);
    if (project) await keepAttachments(this.#state.engine, project.folder, attachments);
  }

  // What the agents ask
  paramsForThread = (meta: ThreadMeta, _: Persona, personas: readonly Persona[]) =>
    projectOfConversation(this.#state, meta, personas);

  // What the scheduler asks
  paramsForTask = (task: Task, _: Persona, personas: readonly Persona[]) => projectOfTask(this.#state, task, personas);
  reviewOf = (child: ThreadMeta, last: AgentRun) => reviewThread(this.#state, child, last);
  mayWake = (conversation: ThreadMeta): Promise<boolean> => mayGoOn(this.#state, conversation);
  paused = (): Promise<ReadonlySet<string>> => resting(this.#state);
  followUp: ScheduledProjects['followUp'] = (followUp) => deliverFollowUp(this.#state, followUp);
  sweep(): Promise<void> {
    // Other programs change pages, too, and not every system tells of it.
    this.#state.list.markStale();
    return listenToAll(this.#state);
  }
}
