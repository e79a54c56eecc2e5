import { booleanAttribute, Component, input } from '@angular/core';
import type { SetupStep } from '../../parts/connectors/catalog/catalog-entry.ts';
import { Button } from '../../ui/controls/button.ts';
import { CopyButton } from '../../ui/controls/copy-button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { Note } from '../../ui/status/note.ts';

/** What the person does to connect a service. Folded once there is nothing left to set up. */
@Component({
  selector: 'cvl-setup-guide',
  imports: [Button, CopyButton, Icon, Note, Panel],
  template: `
    <details cvlPanel class="cvl-guide" [open]="!done()">
      <summary>
        <cvl-icon name="lucideChevronRight" size="12" />
        Set up in {{ steps().length }} {{ steps().length === 1 ? 'step' : 'steps' }}
      </summary>
      <ol class="cvl-numbered" role="list">
        @for (step of steps(); track step.title) {
          <li>
            <b>{{ step.title }}</b>
            <p>{{ step.body }}</p>
            @if (step.action; as action) {
              <a cvlButton variant="outline" target="_blank" rel="noopener" [href]="action.href">
                {{ action.label }}<cvl-icon name="lucideArrowUpRight" size="14" />
              </a>
            }
            @if (step.copy || step.href) {
              <div class="flex gap-2">
                @if (step.copy; as text) {
                  <button
                    cvlButton
                    variant="outline"
                    size="sm"
                    [cvlCopyButton]="text"
                    #copy="cvlCopyButton"
                    [attr.aria-label]="'Copy: ' + step.title"
                  >
                    <cvl-icon [name]="copy.copied() ? 'lucideCheck' : 'lucideCopy'" size="12" />
                    {{ copy.copied() ? 'Copied' : 'Copy' }}
                  </button>
                }
                @if (step.href; as address) {
                  <a
                    cvlButton
                    variant="outline"
                    size="sm"
                    target="_blank"
                    rel="noopener"
                    [href]="address"
                    [attr.aria-label]="'Open: ' + step.title"
                  >
                    Open<cvl-icon name="lucideArrowUpRight" size="12" />
                  </a>
                }
              </div>
            }
            @if (step.callout; as callout) {
              <p [cvlNote]="callout.tone === 'warning' ? 'warning' : 'plain'">
                <cvl-icon [name]="callout.tone === 'warning' ? 'lucideTriangleAlert' : 'lucideInfo'" size="14" />
                {{ callout.body }}
              </p>
            }
            @if (step.fallback; as other) {
              <details>
                <summary><cvl-icon name="lucideChevronRight" size="12" />{{ other.summary }}</summary>
                <p class="mt-1">{{ other.body }}</p>
                @if (other.copy) {
                  <pre tabindex="0">{{ other.copy }}</pre>
                  <button
                    cvlButton
                    variant="outline"
                    size="sm"
                    [cvlCopyButton]="other.copy"
                    #copyOther="cvlCopyButton"
                    [attr.aria-label]="'Copy: ' + other.summary"
                  >
                    <cvl-icon [name]="copyOther.copied() ? 'lucideCheck' : 'lucideCopy'" size="12" />
                    {{ copyOther.copied() ? 'Copied' : 'Copy' }}
                  </button>
                }
              </details>
            }
          </li>
        }
      </ol>
    </details>
  `,
})
export class SetupGuideComponent {
  readonly steps = input.required<readonly SetupStep[]>();
  /** Whether the service is connected. */
  readonly done = input(false, { transform: booleanAttribute });
}
