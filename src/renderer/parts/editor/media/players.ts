import { type EditorView, WidgetType } from '@codemirror/view';
import { element } from './element.ts';
import { measureOnLoad } from './measure.ts';
import { isOwnEvent } from './widget-events.ts';

const AUDIO_HEIGHT = 62;
const WIDEST_VIDEO = 700;
const WIDEST_FRAME = 640;
const PERMISSIONS = 'accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture';

/** A video or audio file. */
export class MediaWidget extends WidgetType {
  readonly #address: string;
  readonly #kind: 'video' | 'audio';
  readonly #width: number | undefined;

  constructor(address: string, kind: 'video' | 'audio', width: number | undefined) {
    super();
    this.#address = address;
    this.#kind = kind;
    this.#width = width;
  }

  override eq(other: MediaWidget): boolean {
    return other.#address === this.#address && other.#kind === this.#kind && other.#width === this.#width;
  }

  override get estimatedHeight(): number {
    return this.#kind === 'audio' ? AUDIO_HEIGHT : ((this.#width ?? WIDEST_VIDEO) * 9) / 16;
  }

  override toDOM(view: EditorView): HTMLElement {
    const player = document.createElement(this.#kind);
    const box = element('span', 'cvl-media', player);
    player.controls = true;
    player.preload = 'metadata';
    player.src = this.#address;
    if (this.#width !== undefined && this.#kind === 'video') player.style.width = `${this.#width}px`;
    player.addEventListener('error', () => {
      box.classList.add('cvl-image-missing');
      box.textContent = `Missing media: ${this.#address}`;
    });
    measureOnLoad(view, player);
    return box;
  }

  override ignoreEvent(event: Event): boolean {
    return isOwnEvent(event);
  }
}

/** The player of a video service. */
export class EmbedFrameWidget extends WidgetType {
  readonly #player: string;

  constructor(player: string) {
    super();
    this.#player = player;
  }

  override eq(other: EmbedFrameWidget): boolean {
    return other.#player === this.#player;
  }

  override get estimatedHeight(): number {
    return (WIDEST_FRAME * 9) / 16;
  }

  override toDOM(): HTMLElement {
    const frame = document.createElement('iframe');
    frame.title = 'Video';
    frame.loading = 'lazy';
    frame.allowFullscreen = true;
    frame.referrerPolicy = 'no-referrer';
    frame.allow = PERMISSIONS;
    frame.src = this.#player;
    return element('span', 'cvl-embed-frame', frame);
  }

  override ignoreEvent(event: Event): boolean {
    return isOwnEvent(event);
  }
}
