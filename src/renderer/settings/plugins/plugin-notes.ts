/*
 * Shows up to three kinds of remarks about one plugin, all derived from its id. The computed
 * signals ask the plugin service and the editor host and hold no state of their own, so the
 * remarks follow whatever those two report. Where there is nothing to report, nothing is drawn.
 */
import { Component, computed, inject, input } from '@angular/core';
import { PluginService } from '../../parts/plugins/plugin-service.ts';
import { EditorPluginHost } from '../../parts/plugins/typing/editor-plugin-host.ts';

/** How a plugin gets on in this window: what it took while the person typed, and what it shares with other plugins. */
@Component({
  selector: 'cvl-plugin-notes',
  host: { class: 'contents' },
  template: `
    @if (broken(); as sentence) {
      <p class="cvl-meta" data-tone="warning">Its editor snippets and decorations are switched off: {{ sentence }}</p>
    }
    @if (timing(); as time) {
      <p class="cvl-meta tabular-nums">
        It ran as you typed {{ time.calls }} {{ time.calls === 1 ? 'time' : 'times' }}. Last
        {{ time.lastMs.toFixed(1) }} ms, longest {{ time.maxMs.toFixed(1) }} ms.
      </p>
    }
    @for (sentence of shared(); track sentence) {
      <p class="cvl-meta">{{ sentence }}</p>
    }
  `,
})
export class PluginNotes {
  readonly pluginId = input.required<string>();
  readonly #plugins = inject(PluginService);
  readonly #host = inject(EditorPluginHost);

  protected readonly broken = computed(() => this.#plugins.editorBrokenFor(this.pluginId()));
  protected readonly timing = computed(() => this.#host.timingFor(this.pluginId()));
  /**
   * Snippet sentences come before file sentences. For the pattern *.csv with winner b and others b
   * and c, the result is "Also opens *.csv files, which b, c also claim. b wins the file."
   */
  protected readonly shared = computed(() => {
    const id = this.pluginId();
    const snippets = this.#plugins
      .triggerConflictsFor(id)
      .map(
        ({ trigger, others }) =>
          `Its snippet ${trigger} is also declared by ${others.join(', ')}; both are offered, named by their plugin.`,
      );
    const files = this.#plugins.conflictsFor(id).map(({ pattern, winner, others }) => {
      // The verb agrees with the number of other plugins: one claims, two claim.
      const claim = others.length === 1 ? 'claims' : 'claim';
      const wins = winner === id ? 'This plugin' : winner;
      return `Also opens ${pattern} files, which ${others.join(', ')} also ${claim}. ${wins} wins the file.`;
    });
    return [...snippets, ...files];
  });
}
