import type { ProjectListEntry, ProjectStore } from '@corvelane/agents/tools/projects/store';
import type { Project } from '@corvelane/protocol';

/** The projects as their pages have them, which are read again only after something in the workspace changed. */
export class ProjectList {
  readonly #store: Pick<ProjectStore, 'readAll'>;
  #entries: Promise<readonly ProjectListEntry[]> | null = null;

  constructor(store: Pick<ProjectStore, 'readAll'>) {
    this.#store = store;
  }

  markStale = (): void => void (this.#entries = null);

  /** Pages that claim to be projects and cannot be read included. */
  all(): Promise<readonly ProjectListEntry[]> {
    if (this.#entries) return this.#entries;
    const reading = this.#store.readAll();
    this.#entries = reading;
    reading.catch(() => {
      if (this.#entries === reading) this.#entries = null;
    });
    return reading;
  }

  projects = async (): Promise<Project[]> =>
    (await this.all()).flatMap((entry) => (entry.kind === 'ok' ? [entry.project] : []));
  find = async (id: string | undefined): Promise<Project | undefined> =>
    (await this.projects()).find((project) => project.id === id);
}
