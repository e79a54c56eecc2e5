/*
 * Shows the state of the search index and lets a person rebuild it. Reading the status once leads
 * to a timer for the next read only while the engine says it is indexing, so an idle index is not
 * polled. A rebuild starts the same reading at once and reads again at its end. Everything shown
 * is derived from the last status received.
 */
import { Component, computed, DestroyRef, inject, signal } from '@angular/core';
import { logged } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { counted } from '../../ui/format/counted.ts';
import { Button } from '../../ui/controls/button.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsSectionComponent } from '../../ui/layout/settings.ts';

const ASK_AGAIN_MS = 1500;
const unread = logged('the state of the search index could not be read');

@Component({
  selector: 'cvl-search-settings',
  imports: [Button, SettingsHeaderComponent, SettingsSectionComponent],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Search" description="Search is indexed on this computer." />
    <cvl-settings-section title="Search index" [description]="report()">
      <button
        sectionActions
        cvlButton
        variant="outline"
        [disabled]="rebuilding() || status()?.available === false"
        (click)="rebuild()"
      >
        {{ rebuilding() ? 'Rebuilding…' : 'Rebuild index' }}
      </button>
    </cvl-settings-section>
  `,
})
export class SearchSettings {
  readonly #engine = inject(EngineService);
  /**
   * Null until the first answer. The rebuild button is disabled only once the engine has said that
   * search is unavailable, not while that is unknown.
   */
  protected readonly status = signal<Awaited<ReturnType<EngineService['searchStatus']>> | null>(null);
  protected readonly rebuilding = signal(false);
  protected readonly report = computed(() => {
    const status = this.status();
    if (!status) return 'Reading the index…';
    if (!status.available) return 'This computer cannot run the search model, so results are keyword-only.';
    const pages = counted(status.total, 'page');
    return status.indexing
      ? `Indexing: ${status.indexed} of ${pages} done.`
      : `Ready. ${status.indexed} of ${pages} indexed.`;
  });
  #timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Clearing the timer cannot stop a status request already on its way; this flag keeps its answer
   * from starting a new timer after the page is gone.
   */
  #left = false;

  constructor() {
    inject(DestroyRef).onDestroy(() => {
      this.#left = true;
      clearTimeout(this.#timer);
    });
    void this.#follow();
  }

  protected async rebuild(): Promise<void> {
    this.rebuilding.set(true);
    const rebuilt = this.#engine.searchReindex().catch(unread);
    // Not awaited, so progress shows while the rebuild is still running.
    void this.#follow();
    await rebuilt;
    this.rebuilding.set(false);
    // Reads once more, because the last timed answer may be older than the end of the rebuild.
    await this.#follow();
  }

  async #follow(): Promise<void> {
    clearTimeout(this.#timer);
    const status = await this.#engine.searchStatus().catch(unread);
    // Without a status the last known one stays on screen and no further read is planned.
    if (!status || this.#left) return;
    this.status.set(status);
    // Two reads can overlap during a rebuild, and the other may have set a timer during the await;
    // clearing again leaves a single chain.
    clearTimeout(this.#timer);
    if (status.indexing) this.#timer = setTimeout(() => void this.#follow(), ASK_AGAIN_MS);
  }
}
