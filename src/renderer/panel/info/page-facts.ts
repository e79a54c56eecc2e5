import { computed, signal } from '@angular/core';
import { type BacklinkHit, documentBasename, folderPagePath, isPagePath } from '@corvelane/protocol';
import { turns } from '../../app/engine/connection/reads.ts';
import type { Engine } from '../../app/engine/engine.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import type { Described } from './described.ts';
import type { Frontmatter } from './properties.ts';

type Changes = Record<string, unknown>;
type Subject = Pick<Described, 'path' | 'infoPath' | 'mtimeMs'>;

const NO_META = { title: '', tags: [] as string[], updatedAt: '' };

/**
 * What one document says about itself. Its fields belong to it, so that a value typed for one page never reaches the
 * next. Changes are made in turn, each from what the one before left.
 */
export class PageFacts {
  readonly #engine: Engine;
  readonly #tell: (sentence: string) => void;
  readonly #subject: Subject;
  readonly #turn = turns();
  readonly #meta = signal(NO_META);
  readonly #backlinks = signal<readonly BacklinkHit[]>([]);
  readonly #frontmatter = signal<Frontmatter>({});
  #lastChange = Promise.resolve();

  readonly tags = computed(() => this.#meta().tags);
  readonly updatedAt = computed(() => this.#meta().updatedAt);
  readonly backlinks = this.#backlinks.asReadonly();
  readonly frontmatter = this.#frontmatter.asReadonly();

  constructor(engine: Engine, subject: Subject, tell: (sentence: string) => void) {
    this.#engine = engine;
    this.#subject = subject;
    this.#tell = tell;
  }

  async load(): Promise<void> {
    const { infoPath: path } = this.#subject;
    if (path === null) return;
    const isNewest = this.#turn();
    const [meta, backlinks, frontmatter] = await Promise.all([
      this.#readMeta(path),
      this.#engine.backlinksOf(path),
      isPagePath(path) ? this.#engine.frontmatterOf(path).catch(() => ({})) : {},
    ]);
    if (!isNewest()) return;
    this.#meta.set(meta);
    this.#backlinks.set(backlinks);
    this.#frontmatter.set(frontmatter);
  }

  /** `changesOf` answers the keys to set, null for those to remove, or nothing when all is as wished. */
  change(changesOf: () => Changes | null): Promise<void> {
    this.#lastChange = this.#lastChange.then(async () => {
      const changes = changesOf();
      if (!changes) return;
      try {
        await this.#write(changes);
      } catch (error) {
        this.#tell(errorSentence(error));
      }
    });
    return this.#lastChange;
  }

  async #write(changes: Changes): Promise<void> {
    const page = this.#subject.infoPath ?? (await this.#createOwnPage());
    const { frontmatter } = await this.#engine.patchFrontmatter(page, changes);
    const isNewest = this.#turn();
    this.#frontmatter.set(frontmatter);
    const meta = await this.#engine.metaOf(page);
    if (isNewest()) this.#meta.set(meta);
  }

  /** A folder keeps its facts on a page of its own. */
  async #createOwnPage(): Promise<string> {
    const page = folderPagePath(this.#subject.path);
    if (!this.#engine.pageList().includes(page)) await this.#engine.createPage(page);
    return page;
  }

  #readMeta(path: string): Promise<typeof NO_META> | typeof NO_META {
    if (isPagePath(path)) return this.#engine.metaOf(path);
    const { mtimeMs } = this.#subject;
    const updatedAt = mtimeMs === undefined ? '' : new Date(mtimeMs).toISOString();
    return { title: documentBasename(path), tags: [], updatedAt };
  }
}
