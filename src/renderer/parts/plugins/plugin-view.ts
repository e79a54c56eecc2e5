/*
 * Shows a plugin's view in a sandboxed frame and connects it to the plugin. The ids lead to a read
 * of the source, whose outcome becomes either an error sentence or a document for the frame; when
 * the frame reports that it has loaded, connect attaches a bridge to it. One bridge handle is held
 * at a time, and it is closed when the document goes away, before the next is attached and when
 * the component is destroyed.
 */
import { Component, computed, DestroyRef, effect, inject, input } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import type { BridgeHandle } from '../artifacts/artifact-bridge.ts';
import { ArtifactBridgeService } from '../artifacts/artifact-bridge-service.ts';
import { SandboxFrame } from '../artifacts/sandbox-frame.ts';
import type { FrameContent } from '../artifacts/sandbox-frame-service.ts';
import { PluginService } from './plugin-service.ts';

/** What a plugin shows by itself: its own document, which reaches the plugin, and the file if it is there for one. */
@Component({
  selector: 'cvl-plugin-view',
  imports: [SandboxFrame],
  host: { class: 'flex h-full min-h-0 flex-col' },
  template: `
    @if (error(); as sentence) {
      <p class="p-4 text-muted-foreground" role="status">{{ sentence }}</p>
    } @else {
      @if (!frame.address()) {
        <p class="p-4 text-muted-foreground" role="status">Loading this plugin…</p>
      }
      <cvl-sandbox-frame #frame [content]="document()" [label]="title()" (loaded)="connect($event)" />
    }
  `,
})
export class PluginViewComponent {
  readonly pluginId = input.required<string>();
  readonly viewId = input.required<string>();
  readonly file = input<string | null>(null);

  readonly #engine = inject(EngineService);
  readonly #plugins = inject(PluginService);
  readonly #bridges = inject(ArtifactBridgeService);
  #bridge: BridgeHandle | undefined;

  readonly #read = liveRead(
    () => this.#readSource(this.pluginId(), this.viewId()),
    (event) => event.type === 'plugin.changed' && event.id === this.pluginId(),
  );
  /** Nothing while another view is on its way. */
  readonly #source = computed(() => {
    // After a switch from view a to b the last read may still carry viewId a. It does not match,
    // so neither the old document nor its error shows under the new ids.
    const read = this.#read();
    return read?.pluginId === this.pluginId() && read.viewId === this.viewId() ? read : undefined;
  });
  protected readonly error = computed(() => this.#source()?.error);
  protected readonly document = computed((): FrameContent | null => {
    // Only undefined means no document; an empty source is still shown.
    const html = this.#source()?.html;
    return html === undefined ? null : { html, bridge: { file: this.file() } };
  });
  protected readonly title = computed(() => this.#plugins.viewTitle(this.pluginId(), this.viewId()));

  constructor() {
    effect(() => {
      // #bridge is no signal, so this runs again only when the document changes.
      if (!this.document()) this.#bridge?.close();
    });
    inject(DestroyRef).onDestroy(() => this.#bridge?.close());
  }

  protected connect(frame: HTMLIFrameElement): void {
    this.#bridge?.close();
    this.#bridge = this.#bridges.attachPluginView({
      frame,
      pluginId: this.pluginId(),
      viewId: this.viewId(),
      file: this.file(),
    });
  }

  async #readSource(
    pluginId: string,
    viewId: string,
  ): Promise<{ pluginId: string; viewId: string; html?: string; error?: string }> {
    try {
      return { pluginId, viewId, html: await this.#engine.pluginViewSource(pluginId, viewId) };
    } catch (error) {
      // The fallback keeps the sentence from being empty: the template tests it for truth, and an
      // empty one would not be shown.
      return { pluginId, viewId, error: errorSentence(error) || 'This view could not be loaded.' };
    }
  }
}
