// Written by hand, since the packages' own index types do not resolve in Node's module resolution.
import type {
  ExcalidrawElement,
  ExcalidrawTextElement,
  OrderedExcalidrawElement,
  SceneElementsMap,
} from '@excalidraw/element/types';
import type { RemoteExcalidrawElement } from '@excalidraw/excalidraw/data/reconcile';
import type { AppState } from '@excalidraw/excalidraw/types';

export interface ElementDelta {
  readonly deleted: Record<string, unknown>;
  readonly inserted: Record<string, unknown>;
}
export interface ElementsDeltaRecord {
  readonly added: Readonly<Record<string, ElementDelta>>;
  readonly removed: Readonly<Record<string, ElementDelta>>;
  readonly updated: Readonly<Record<string, ElementDelta>>;
}
export declare class ElementsDelta implements ElementsDeltaRecord {
  readonly added: Record<string, ElementDelta>;
  readonly removed: Record<string, ElementDelta>;
  readonly updated: Record<string, ElementDelta>;
  static calculate(before: SceneElementsMap, after: SceneElementsMap): ElementsDelta;
  static restore(delta: ElementsDeltaRecord): ElementsDelta;
  isEmpty(): boolean;
  inverse(): ElementsDelta;
  applyTo(elements: SceneElementsMap): [elements: SceneElementsMap, containsVisibleDifference: boolean];
}

export declare class Scene {
  constructor(elements: readonly ExcalidrawElement[], options?: { skipValidation?: boolean });
}

export declare const IMAGE_MIME_TYPES: Readonly<Record<string, string>>;

/** Changes the element itself. */
export declare function bumpVersion<T extends ExcalidrawElement>(element: T, version?: number): T;
export declare function isInvisiblySmallElement(element: ExcalidrawElement): boolean;
export declare function reconcileElements(
  local: readonly OrderedExcalidrawElement[],
  remote: readonly RemoteExcalidrawElement[],
  appState: AppState,
): OrderedExcalidrawElement[];
/** Measures, wraps and places the text, and lets its container grow. Changes both elements themselves. */
export declare function redrawTextBoundingBox(
  text: ExcalidrawTextElement,
  container: ExcalidrawElement | null,
  scene: Scene,
): void;
export declare function restoreAppState(
  appState: null,
  localAppState: null,
): Omit<AppState, 'offsetTop' | 'offsetLeft' | 'width' | 'height'>;
export declare function restoreElements(
  elements: readonly ExcalidrawElement[],
  existing: readonly ExcalidrawElement[] | null,
  options?: { repairBindings?: boolean },
): OrderedExcalidrawElement[];
/** Changes the elements themselves. */
export declare function syncInvalidIndices(elements: readonly ExcalidrawElement[]): OrderedExcalidrawElement[];
