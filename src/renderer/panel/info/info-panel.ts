import { DatePipe } from '@angular/common';
import { Component, computed, effect, inject, untracked } from '@angular/core';
import { sameValue } from '@corvelane/protocol';
import { MAX_FOLDER_NOTES } from '@corvelane/protocol/model/pages/pages';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { EditorSessionService } from '../../app/sessions/editor-session-service.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { onFileChange } from '../../parts/viewer/file-content.ts';
import { openPagePath } from '../open-page-path.ts';
import { Backlinks } from './backlinks.ts';
import { describe } from './described.ts';
import { InPlace } from './in-place.ts';
import { NameRow } from './name-row.ts';
import { PageFacts } from './page-facts.ts';
import { PropertyList } from './property-list.ts';
import { TagList } from './tag-list.ts';

/** The facts of the open page, canvas, folder or file. */
@Component({
  selector: 'cvl-info-panel',
  imports: [Backlinks, DatePipe, EmptyState, Icon, InPlace, NameRow, PropertyList, TagList, TextInput],
  host: { class: 'cvl-scroll flex min-h-0 grow flex-col gap-4 px-4 pt-2 pb-6' },
  template: `
    @if (described(); as it) {
      @for (facts of [facts()!]; track facts) {
        @let isNamed = it.kind === 'page' || it.kind === 'folder';
        @if (isNamed) {
          <cvl-name-row [described]="it" [facts]="facts" />
        }
        <dl class="cvl-facts">
          <dt>Path</dt>
          <dd class="wrap-anywhere">{{ it.path }}</dd>
          @if (it.kind === 'folder') {
            <dt>Items</dt>
            <dd>{{ it.itemCount }}</dd>
          }
          @if (it.kind === 'canvas') {
            <dt>Modified</dt>
            <dd>{{ facts.updatedAt() | date: 'medium' }}</dd>
          }
        </dl>
        @if (isNamed) {
          <section>
            <h3 class="cvl-panel-heading">Tags</h3>
            <cvl-tag-list [facts]="facts" />
          </section>
          <cvl-property-list [facts]="facts" [hasNotes]="it.notesFolder !== null" />
          @if (it.notesFolder !== null) {
            <section>
              <h3 class="cvl-panel-heading">Notes for agents</h3>
              <textarea
                cvlInput
                rows="3"
                aria-label="Notes for agents"
                placeholder="What every agent writing here should know…"
                [maxLength]="notesMax"
                [cvlInPlace]="notesOf(facts)"
                [cvlInPlaceCommit]="notesSaver(facts)"
              ></textarea>
            </section>
          }
        }
        @if (isNamed && it.infoPath !== null) {
          <dl class="cvl-facts">
            <dt>Modified</dt>
            <dd>{{ facts.updatedAt() | date: 'medium' }}</dd>
            @if (it.kind === 'page') {
              <dt>Words</dt>
              <dd>{{ session.wordCount() }}</dd>
              <dt>Characters</dt>
              <dd>{{ session.charCount() }}</dd>
            }
          </dl>
        }
        @if (it.infoPath !== null) {
          <cvl-backlinks [backlinks]="facts.backlinks()" />
        }
      }
    } @else {
      <div cvlEmptyState><cvl-icon name="lucideInfo" size="24" />Open a page to see its details.</div>
    }
  `,
})
export class InfoPanelComponent {
  readonly #engine = inject(EngineService);
  readonly #toast = inject(ToastService);
  protected readonly session = inject(EditorSessionService);
  protected readonly notesMax = MAX_FOLDER_NOTES;

  readonly #path = openPagePath();
  protected readonly described = computed(
    () => {
      const path = this.#path();
      return path === null ? null : describe(path, this.#engine.tree());
    },
    { equal: sameValue },
  );
  readonly #subject = computed(
    () => {
      const it = this.described();
      return it && { path: it.path, infoPath: it.infoPath, ...(it.mtimeMs !== undefined && { mtimeMs: it.mtimeMs }) };
    },
    { equal: sameValue },
  );
  protected readonly facts = computed(() => {
    const subject = this.#subject();
    return subject && new PageFacts(this.#engine, subject, (sentence) => this.#toast.error(sentence));
  });

  constructor() {
    const load = (): void => {
      const facts = this.facts();
      if (facts) inBackground('Reading the facts of a page', facts.load());
    };
    effect(() => {
      this.facts();
      untracked(load);
    });
    onFileChange(() => this.described()?.infoPath ?? undefined, load);
  }

  protected notesOf(facts: PageFacts): string {
    const notes = facts.frontmatter()['agentNotes'];
    return typeof notes === 'string' ? notes : '';
  }

  protected notesSaver(facts: PageFacts): (typed: string) => void {
    return (typed) => {
      const notes = typed.trim() ? typed : '';
      void facts.change(() => (notes === this.notesOf(facts) ? null : { agentNotes: notes || null }));
    };
  }
}
