import type { CanvasFileElement } from '@corvelane/protocol';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { Engine } from '../../../app/engine/engine.ts';
import type { ImageIntake, SceneFile } from '../canvas-images.ts';
import type { LiveBoard } from './live-canvas.ts';
import { atMostEvery } from './throttle.ts';

const SEND_EVERY_MS = 300;
const FETCH_EVERY_MS = 500;

type ImageAccess = Pick<Engine, 'saveCanvasFiles' | 'loadCanvasFiles'>;

const imageOf = ({ type, isDeleted, fileId }: CanvasFileElement): string | null =>
  type === 'image' && !isDeleted && typeof fileId === 'string' ? fileId : null;

/**
 * Images on a canvas reach the others by the cloud, sooner than with the file. What fails here comes with the file a little
 * later, so that nobody need be told.
 */
export class LiveImages {
  readonly #board: LiveBoard;
  readonly #engine: ImageAccess;
  readonly #path: () => string;
  readonly #intake: ImageIntake;
  /** The others can have some that they could not before. */
  readonly sent = new Emitter();
  /** Those that the cloud has, or is asked about. */
  readonly #known = new Set<string>();
  #hasEnded = false;
  readonly #sending = atMostEvery(SEND_EVERY_MS, () => void this.#send());
  readonly #fetching = atMostEvery(FETCH_EVERY_MS, () => void this.#fetch());

  constructor(board: LiveBoard, engine: ImageAccess, path: () => string, intake: ImageIntake) {
    this.#board = board;
    this.#engine = engine;
    this.#path = path;
    this.#intake = intake;
  }

  send(): void {
    this.#sending.ask();
  }
  fetch(): void {
    this.#fetching.ask();
  }
  end(): void {
    this.#hasEnded = true;
    this.#sending.cancel();
    this.#fetching.cancel();
  }

  #shown(): string[] {
    const shown = this.#board.elements().flatMap((element) => imageOf(element) ?? []);
    return [...new Set(shown)].filter((id) => !this.#known.has(id));
  }

  async #send(): Promise<void> {
    const here = this.#board.images();
    const images = this.#shown().flatMap((id) => here[id] ?? []);
    if (images.length === 0) return;
    const { errored } = await this.#asking(images, () => this.#engine.saveCanvasFiles(this.#path(), images));
    for (const id of errored) this.#known.delete(id);
    if (!this.#hasEnded && errored.length < images.length) this.sent.emit();
  }

  async #fetch(): Promise<void> {
    const here = this.#board.images();
    const missing = this.#shown().filter((id) => !Object.hasOwn(here, id));
    if (missing.length === 0) return;
    const { loaded, errored } = await this.#asking(
      missing.map((id) => ({ id })),
      () => this.#engine.loadCanvasFiles(this.#path(), missing),
    );
    // Whoever drew it may still be sending it: the next change asks again.
    for (const id of errored) this.#known.delete(id);
    const images = this.#intake.accepted(Object.fromEntries(loaded.map((image) => [image.id, image])));
    if (!this.#hasEnded) this.#board.addImages(Object.values(images));
  }

  async #asking<Answer extends { errored: readonly string[] }>(
    images: readonly Pick<SceneFile, 'id'>[],
    ask: () => Promise<Answer>,
  ): Promise<Answer | { loaded: []; errored: string[] }> {
    const ids = images.map(({ id }) => id);
    for (const id of ids) this.#known.add(id);
    try {
      return await ask();
    } catch {
      return { loaded: [], errored: ids };
    }
  }
}
