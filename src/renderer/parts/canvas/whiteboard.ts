// The whiteboard is a component of another framework. Nothing else in the window knows of that.
import type { CanvasDocument, CanvasFileElement } from '@corvelane/protocol';
import {
  fromLibraryElements,
  MAX_IMAGE_BYTES,
  mergeRemoteElements,
  sceneElements,
  toLibraryElements,
} from '@corvelane/scene';
import {
  CaptureUpdateAction,
  Excalidraw,
  Fonts,
  getVisibleSceneBounds,
  restoreAppState,
  serializeAsJSON,
} from '@excalidraw/excalidraw';
import type {
  AppState,
  BinaryFiles,
  ExcalidrawImperativeAPI,
  ExcalidrawProps,
  SceneData,
  UserToFollow,
} from '@excalidraw/excalidraw/types';
import { chordOf } from '@corvelane/protocol/util/chord';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { isTextEntryTarget } from '../../app/commands/chords.ts';
import type { Scene } from './canvas-changes.ts';
import { byId, isEqual, isSameState } from './canvas-difference.ts';
import type { SceneFile } from './canvas-images.ts';
import type { LiveBoard } from './live/live-canvas.ts';

type Settings = CanvasDocument['appState'];
export type Interaction = NonNullable<ExcalidrawProps['interaction']>;

interface Appearance {
  readonly theme: 'light' | 'dark';
  readonly viewMode: boolean;
  readonly interaction: Interaction;
}

interface Contents {
  readonly document: CanvasDocument;
  readonly files: Record<string, SceneFile>;
  /** The whiteboard shows the document. */
  readonly onReady: () => void;
  /** Something may have changed. */
  readonly onChange: () => void;
  /** Answers whether it opened the link. */
  readonly onLink: (link: string) => boolean;
  /** Takes a key that is not the whiteboard's. */
  readonly onWindowKey: (event: KeyboardEvent) => void;
}

const CANVAS_ACTIONS = {
  changeViewBackgroundColor: false,
  clearCanvas: false,
  export: false,
  loadScene: false,
  saveToActiveFile: false,
  saveAsImage: false,
  toggleTheme: false,
} as const;

/** The whiteboard would take these for a palette that it has not, and for actions that are switched off. */
const WINDOW_CHORDS = new Set(['mod+p', 'mod+shift+s', 'mod+shift+e']);
const CLEARING_CHORDS = new Set(['mod+backspace', 'mod+delete']);

export type Whiteboard = ReturnType<typeof mountWhiteboard>;

/** Shows nothing until it is rendered. */
export function mountWhiteboard(host: HTMLElement, contents: Contents) {
  const { document, files, onReady, onChange, onLink, onWindowKey } = contents;
  const root = createRoot(host);
  const elements = toLibraryElements(sceneElements(document.elements));
  const visible = elements.filter(({ isDeleted }) => !isDeleted);
  let api: ExcalidrawImperativeAPI | undefined;
  let shownSettings: Settings = {};
  /** The whiteboard's state as it last told it; not yet while it is still taking in a change from elsewhere. */
  let told: AppState | undefined;
  let appearance: Appearance | undefined;
  let userToFollow: UserToFollow | null = null;
  const pointed = new Emitter<Parameters<Parameters<LiveBoard['onPointer']>[0]>[0]>();

  const fixed: ExcalidrawProps = {
    // The letters arrive while the whiteboard sets itself up. It would ask later, and draw all twice, first in other ones.
    initialData: Fonts.loadElementsFonts(visible).then(() => ({
      elements,
      appState: storedSettings(document.appState),
      files: files as BinaryFiles,
    })),
    initialState: visible.length ? { viewport: { target: visible, fit: 'scale-down', offsets: { ui: true } } } : {},
    UIOptions: { welcomeScreen: false, canvasActions: CANVAS_ACTIONS },
    imageOptions: { maxWidthOrHeight: 1440, maxFileSizeBytes: MAX_IMAGE_BYTES },
    aiEnabled: false,
    onInitialize: (handle) => {
      api = handle;
      shownSettings = storedSettings(api.getAppState());
      host.querySelector('[role=contentinfo]')?.setAttribute('role', 'group'); // the window has one
      onReady();
    },
    onChange: (_elements, state) => {
      told = state;
      if (api) onChange();
    },
    onPointerUpdate: ({ pointer, button, pointersMap }) => {
      // Two fingers move the canvas, and point at nothing.
      if (pointersMap.size < 2) pointed.emit({ pointer, button });
    },
    onLinkOpen: (element, event) => {
      if (element.link !== null && onLink(element.link)) event.preventDefault();
    },
  };

  function isWindowKey(event: KeyboardEvent): boolean {
    const chord = chordOf(event);
    // With something selected it gives that a link.
    if (chord === 'mod+k') return Object.keys(api?.getAppState().selectedElementIds ?? {}).length === 0;
    return WINDOW_CHORDS.has(chord) || (CLEARING_CHORDS.has(chord) && !isTextEntryTarget(event.target));
  }
  function passOn(event: KeyboardEvent): void {
    if (!isWindowKey(event)) return;
    event.stopPropagation();
    onWindowKey(event);
  }
  host.addEventListener('keydown', passOn, true);

  function render(): void {
    if (!appearance) return;
    const { theme, viewMode, interaction } = appearance;
    root.render(createElement(Excalidraw, { ...fixed, theme, viewModeEnabled: viewMode, interaction, userToFollow }));
  }

  /** For those who have the canvas open elsewhere. To be asked for once it is ready. */
  function live(): LiveBoard {
    const board = api!;
    const all = () => fromLibraryElements(board.getSceneElementsIncludingDeleted());
    return {
      elements: all,
      selection: () => ({ ...board.getAppState().selectedElementIds }),
      images: () => board.getFiles() as Record<string, SceneFile>,
      bounds: () => [...getVisibleSceneBounds(board.getAppState())],
      merge(received) {
        const shown = board.getSceneElementsMapIncludingDeleted() as unknown as ReadonlyMap<string, CanvasFileElement>;
        const state = board.getAppState();
        const merged = mergeRemoteElements(all(), received, state);
        const inHand = [state.newElement, state.resizingElement, state.editingTextElement].map((drawn) => drawn?.id);
        // The very same object, because somebody may be drawing it. Two who draw at once also ask for the same place in the
        // order, which the whiteboard sorts out by itself.
        const elements = merged.map((element) => {
          const here = shown.get(element.id);
          const isAsBefore = here && isSameState(here, element) && here.index === element.index;
          return here && (isAsBefore || inHand.includes(here.id)) ? here : element;
        });
        board.updateScene({ elements: toLibraryElements(elements), captureUpdate: CaptureUpdateAction.NEVER });
      },
      addImages: (images) => board.addFiles(images as BinaryFiles[string][]),
      showPeople: (people) =>
        board.updateScene({ collaborators: people as unknown as SceneData['collaborators'] & {} }),
      showFollowed: (followed) => {
        userToFollow = followed as UserToFollow | null;
        render();
      },
      lookAt: (target) => board.setViewport({ target, fit: 'contain' }),
      onFollow: (listener) =>
        board.onUserFollow(({ userToFollow: user, action }) => listener(action === 'FOLLOW' ? user : null)),
      onScroll: (listener) => board.onScrollChange(() => listener()),
      onPointer: pointed.on,
    };
  }

  return {
    live,
    render: (next: Appearance): void => {
      appearance = next;
      render();
    },

    /** What is on the whiteboard, with the settings that have changed since this was last asked. */
    scene(): Scene | null {
      if (!api) return null;
      const before = shownSettings;
      if (told) shownSettings = storedSettings(told);
      const changed = Object.entries(shownSettings).filter(([key, value]) => !isEqual(value, before[key]));
      return {
        elements: fromLibraryElements(api.getSceneElementsIncludingDeleted()),
        appState: Object.fromEntries(changed),
        files: api.getFiles() as Scene['files'],
      };
    },

    /** While the person is in the middle of something. */
    editing(): AppState | undefined {
      const state = api?.getAppState();
      return state && (state.newElement ?? state.editingTextElement ?? state.resizingElement) ? state : undefined;
    },

    show(next: CanvasDocument, before: CanvasDocument, images: Record<string, SceneFile>): void {
      if (!api) return;
      const shown = api.getSceneElementsMapIncludingDeleted() as unknown as ReadonlyMap<string, CanvasFileElement>;
      const stored = byId(before.elements);
      // Who changes a file by hand leaves the version as it is.
      const isUntouched = (element: CanvasFileElement): boolean =>
        stored.get(element.id) === element || isEqual(stored.get(element.id), element);
      // What has not changed stays the very same object, because somebody may be drawing it.
      const same = (element: CanvasFileElement): CanvasFileElement | undefined =>
        isSameState(shown.get(element.id), element) && isUntouched(element) ? shown.get(element.id) : undefined;
      const changed = new Map(sceneElements(next.elements.filter((element) => !same(element))).map((e) => [e.id, e]));
      const elements = next.elements.flatMap((element) => same(element) ?? changed.get(element.id) ?? []);
      shownSettings = storedSettings(restoreAppState(next.appState, null));
      told = undefined;
      api.updateScene({
        elements: toLibraryElements(elements),
        appState: shownSettings as Partial<AppState> as AppState,
        captureUpdate: CaptureUpdateAction.NEVER,
      });
      const known = api.getFiles();
      const added = Object.values(images).filter(({ id }) => !Object.hasOwn(known, id));
      if (added.length) api.addFiles(added as BinaryFiles[string][]);
    },

    focus: (): void => host.querySelector<HTMLElement>('.excalidraw')?.focus(),

    unmount(): void {
      host.removeEventListener('keydown', passOn, true);
      root.unmount();
    },
  };
}

/** The settings that belong to the file, among the many of the whiteboard. */
const storedSettings = (state: Partial<AppState>): Settings =>
  (JSON.parse(serializeAsJSON([], state, {}, 'local')) as CanvasDocument).appState;
