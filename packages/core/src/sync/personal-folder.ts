import { rmSync } from 'node:fs';
import {
  isPagePath,
  nameAt,
  PERSONAL_LAYOUT,
  parentPathOf,
  skillFolderKey,
  childPathOf,
  type Actor,
} from '@corvelane/protocol';
import { PersonalFolder as PersonalFolderAnswer } from '@corvelane/protocol/model/cloud/cloud-account';
import type {
  AttentionItem,
  CloudSyncStatus,
  ImportChoice,
  UploadPreview,
} from '@corvelane/protocol/model/cloud/cloud-sync';
import type { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { readFileIfPresentSync, writeFileAtomicSync } from '@corvelane/storage';
import { cloudRequest } from '@corvelane/storage/cloud/request';
import { Engine } from '../engine/engine.ts';
import { watchWorkspace, type WorkspaceWatch } from '../watcher/watch-workspace.ts';
import { appFolder } from '../workspace/app-folder.ts';
import { splitExtension } from '../workspace/free-names.ts';
import { CloudSync } from './cloud-sync.ts';
import { type Content, readContent, writeContent } from './contents.ts';
import { alreadyConnected, clientFor, signedOut, type SyncSession } from './state.ts';

const NAME = 'Personal';

interface PersonalFolderOptions {
  root: string;
  actor: Actor;
  device: string | undefined;
  session: SyncSession | null;
}

/**
 * The person's own agents, skills, connectors and memories, which follow their account from device to device. The folder is
 * open a second time for that, apart from the workspace that also shows it.
 */
export class PersonalFolder {
  readonly engine: Engine;
  readonly sync: CloudSync;
  readonly #actor: Actor;
  readonly #watch: WorkspaceWatch;
  readonly #signIns = new Mutex();
  readonly #connects = new Mutex();

  private constructor(engine: Engine, watch: WorkspaceWatch, actor: Actor) {
    this.engine = engine;
    this.#watch = watch;
    this.#actor = actor;
    // It may be bound to somebody else's account, for whom nothing may be asked in this person's name.
    this.sync = new CloudSync({ engine, actor, session: null });
  }

  static async open({ root, actor, device, session }: PersonalFolderOptions): Promise<PersonalFolder> {
    const engine = await Engine.open(root, { userActor: actor, device, layout: PERSONAL_LAYOUT });
    try {
      const folder = new PersonalFolder(engine, await watchWorkspace(engine), actor);
      await folder.sync.started.catch(() => undefined);
      await folder.signIn(session);
      await finishMoves(engine);
      return folder;
    } catch (error) {
      await engine.shutdown();
      throw error;
    }
  }

  /** The folder follows nobody's account but that of whoever is signed in. */
  signIn(session: SyncSession | null): Promise<void> {
    return this.#signIns.run(async () => {
      const bound = this.sync.binding();
      if (session && bound && bound.userId !== session.userId) {
        writeFileAtomicSync(this.#leftBy, bound.userId);
        await this.sync.signIn(null);
        await this.sync.disconnect();
      }
      await this.sync.signIn(session);
    });
  }

  async preview(): Promise<UploadPreview> {
    const preview = await this.sync.preview(await this.#workspaceId());
    const leftBy = readFileIfPresentSync(this.#leftBy)?.toString();
    // Only a person's own memory goes into their account unseen.
    if (leftBy === undefined || leftBy === this.#session().userId) return preview;
    return { ...preview, memories: 0, othersMemories: preview.memories };
  }

  /** What this device has and the account has too ends up as the person chose. All else is joined. */
  connect(choices: readonly ImportChoice[]): Promise<CloudSyncStatus> {
    return this.#connects.run(async () => {
      const workspaceId = await this.#workspaceId();
      // Nothing is renamed for a folder that could not be connected then.
      if (this.sync.binding()) throw alreadyConnected();
      await (await clientFor(this.#session())).manifest(workspaceId);
      const chosen = (wanted: ImportChoice['choice']): string[] =>
        choices.flatMap(({ path, choice }) => (choice === wanted ? [path] : []));
      for (const path of chosen('keep_both')) await this.#renameAside(path);
      const kept = new Map<string, Content>();
      for (const path of chosen('replace')) {
        for (const file of await this.#filesUnder(path)) kept.set(file, await readContent(this.engine, file));
      }
      const waitedBefore = new Set((await this.sync.attention()).map(({ id }) => id));
      const status = await this.sync.connect(workspaceId, NAME);
      rmSync(this.#leftBy, { force: true });
      if (kept.size === 0) return status;

      for (const [path, content] of kept) await writeContent(this.engine, path, content, this.#actor);
      // What the first round set aside is what now stands there again.
      const isBack = ({ id, kind, path }: AttentionItem): boolean =>
        kind === 'candidate' && kept.has(path) && !waitedBefore.has(id);
      for (const { id } of (await this.sync.attention()).filter(isBack)) await this.sync.attend(id, 'discard');
      return this.sync.syncNow();
    });
  }

  async stop(): Promise<void> {
    await this.#watch.stop();
    try {
      await this.sync.stop();
    } finally {
      await this.engine.shutdown();
    }
  }

  /** Holds the id of who was signed in before, as long as the folder follows nobody after them. */
  get #leftBy(): string {
    return appFolder(this.engine.root, 'left-by');
  }

  #session(): SyncSession {
    if (!this.sync.session) throw signedOut();
    return this.sync.session;
  }

  async #workspaceId(): Promise<WorkspaceId> {
    const call = { method: 'GET' } as const;
    const answer = await cloudRequest(this.#session(), '/api/settings/personal-folder', call, PersonalFolderAnswer);
    return answer.workspaceId;
  }

  /** Links go on pointing at the name, which the account's own will have. */
  async #renameAside(path: string): Promise<void> {
    const { engine } = this;
    const folder = parentPathOf(path);
    const beside = await engine.files.readDir(folder);
    const taken = new Set(beside.map((entry) => nameAt(entry.path).toLowerCase()));
    const isFolder = (await engine.files.stat(path)).directory;
    const isSkill = isFolder && skillFolderKey(path) !== undefined;
    const { stem, extension } = isSkill ? { stem: nameAt(path), extension: '' } : splitExtension(nameAt(path));
    const numbered = (count: number): string => `${stem}${isSkill ? '-' : ' '}${count}${extension}`;
    let count = 2;
    while (taken.has(numbered(count).toLowerCase())) count += 1;
    const ofFile = isPagePath(path) ? engine.pageRename : engine.fileRename;
    await (isFolder ? engine.folderRename : ofFile)(path, childPathOf(folder, numbered(count)), this.#actor, {
      links: 'keep',
    });
  }

  async #filesUnder(path: string): Promise<string[]> {
    const { files } = this.engine;
    if (!(await files.stat(path)).directory) return [path];
    return (await files.walk(path)).flatMap((entry) => (entry.kind === 'file' ? [entry.path] : []));
  }
}

async function finishMoves(engine: Engine): Promise<void> {
  await engine.resumeInterruptedMoves().catch((error: unknown) => {
    console.error('the moves the app quit during in the personal folder could not be finished', error);
  });
  const codes = engine.resumedFailures.map(({ code }) => code);
  if (codes.length) console.error('links in the personal folder still point to an old name', codes.length, codes);
}
