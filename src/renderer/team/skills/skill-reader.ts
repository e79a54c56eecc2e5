import { Component, computed, inject } from '@angular/core';
import { MarkdownPipe } from '../../app/markdown/markdown-pipe.ts';
import { ProseLinks } from '../../app/markdown/prose-links.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Select } from '../../ui/controls/select.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { SkillImporting } from './skill-importing.ts';

/** The files of a skill that is not installed yet, one at a time. */
@Component({
  selector: 'cvl-skill-reader',
  imports: [IconButton, MarkdownPipe, ProseLinks, Select, Tooltip],
  host: { class: 'grid gap-3' },
  template: `
    @let shown = importing.shown();
    <div class="flex min-h-7 items-center gap-2">
      <button cvlIconButton="lucideArrowLeft" edge="start" cvlTooltip="Back" (click)="importing.closeShown()"></button>
      <b class="shrink-0">{{ shown?.skill?.name ?? importing.opening() }}</b>
      <span class="cvl-meta min-w-0 flex-1 truncate">{{ importing.source() }}</span>
      @if (shown && files().length > 1) {
        <button
          cvlSelect
          class="w-40"
          aria-label="File"
          [options]="files()"
          [value]="shown.file"
          (valueChange)="importing.show(shown.skill, $event!)"
        ></button>
      }
    </div>
    <div class="cvl-skill-text" tabindex="0" role="region" [attr.aria-label]="shown?.file ?? 'Reading'">
      @if (shown?.content; as content) {
        @if (content.markdown === null) {
          <p class="cvl-meta">This file is not text.</p>
        } @else {
          <div
            class="cvl-md"
            cvlProseLinks
            [cvlProseLinksOpens]="importing.follow"
            [innerHTML]="content.markdown | markdown"
          ></div>
        }
      } @else {
        <div class="cvl-lines-to-come" role="status" aria-label="Reading the skill">
          <i></i><i></i><i></i><i></i><i></i>
        </div>
      }
    </div>
  `,
})
export class SkillReaderComponent {
  protected readonly importing = inject(SkillImporting);
  protected readonly files = computed(() =>
    (this.importing.shown()?.skill.files ?? []).map((file) => ({ value: file, label: file })),
  );
}
