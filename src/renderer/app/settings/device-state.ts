import { signal } from '@angular/core';
import { ownEntry, sameValue } from '@corvelane/protocol';
import type { Bridge, DeviceState } from '../bridge.ts';
import type { PathKind } from '../engine/workspace/open-page.ts';
import { movedEntry } from './moved-paths.ts';

const PAUSE_MS = 250;
const MOST_LINES = 500;
const MOST_PAGES = 200;
const NOTHING_FOLDED: readonly number[] = [];

type Folds = Record<string, number[]>;

/** What this device remembers of the workspace: folded sections, closed folders, the cloud notices that were read, unsaved drawings. */
export function deviceState({ workspaceState }: Pick<Bridge, 'workspaceState'>) {
  const foldsByPath = signal<Folds>({});
  const closedFolders = signal<readonly string[] | null>(null);
  const cloudNoticeSeen = signal<string[]>([]);
  let unsavedDrawings: DeviceState['unsavedDrawings'] = {};
  let untoldHosts: DeviceState['untoldHosts'] = {};
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function store(state: Parameters<typeof workspaceState.patch>[0], failure: string): Promise<void> {
    try {
      await workspaceState.patch(state);
    } catch (error) {
      console.error(failure, error);
    }
  }
  async function flushFolds(): Promise<void> {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    await store({ editorFolds: foldsByPath() }, 'This machine could not store which sections you left folded');
  }
  /** The page whose folds changed last comes last. */
  function setFolds(folds: Folds): void {
    foldsByPath.set(Object.fromEntries(Object.entries(folds).slice(-MOST_PAGES)));
    clearTimeout(timer);
    timer = setTimeout(flushFolds, PAUSE_MS);
  }

  function setClosedFolders(folders: readonly string[]): void {
    closedFolders.set(folders);
    void store({ closedFolders: [...folders] }, 'This machine could not store which folders you left closed');
  }

  return {
    foldsByPath: foldsByPath.asReadonly(),
    closedFolders: closedFolders.asReadonly(),
    setClosedFolders,
    cloudNoticeSeen: cloudNoticeSeen.asReadonly(),
    loadDeviceState: async (): Promise<void> => {
      await flushFolds();
      const state = await workspaceState.get();
      foldsByPath.set(state.editorFolds);
      closedFolders.set(state.closedFolders);
      cloudNoticeSeen.set(state.cloudNoticeSeen);
      unsavedDrawings = state.unsavedDrawings;
      untoldHosts = state.untoldHosts;
    },
    flushFolds,

    editorFolds: (path: string): readonly number[] => ownEntry(foldsByPath(), path) ?? NOTHING_FOLDED,
    setEditorFolds: (path: string, lines: readonly number[]): void => {
      const folded = lines.slice(0, MOST_LINES);
      const { [path]: before = [], ...others } = foldsByPath();
      if (!sameValue(before, folded)) setFolds(folded.length ? { ...others, [path]: folded } : others);
    },
    moveFolds: (from: string, to: string, kind: PathKind): void => {
      const folds = Object.entries(foldsByPath());
      const moved = folds.map(([path, lines]) => [movedEntry(path, from, to, kind), lines] as const);
      if (moved.some(([path], index) => path !== folds[index]![0])) setFolds(Object.fromEntries(moved));
      const closed = closedFolders()?.map((path) => movedEntry(path, from, to, kind));
      if (closed && !sameValue(closed, closedFolders())) setClosedFolders(closed);
    },

    unsavedDrawings: () => unsavedDrawings,
    /** Leaves the window at once, since it may be closing. */
    keepUnsavedDrawings: (drawings: DeviceState['unsavedDrawings']): void => {
      unsavedDrawings = drawings;
      void store({ unsavedDrawings }, 'This machine could not keep what you drew');
    },

    untoldHosts: () => untoldHosts,
    keepUntoldHosts: (hosts: DeviceState['untoldHosts']): void => {
      untoldHosts = hosts;
      void store({ untoldHosts }, 'This machine could not keep which hosts the account has to hear of');
    },

    markCloudNoticeSeen: async (agentId: string): Promise<void> => {
      if (cloudNoticeSeen().includes(agentId)) return;
      cloudNoticeSeen.update((seen) => [...seen, agentId]);
      await store({ cloudNoticeSeen: cloudNoticeSeen() }, 'This machine could not store which cloud notices you read');
    },
  };
}
