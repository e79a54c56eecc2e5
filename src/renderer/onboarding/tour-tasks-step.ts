import { Component } from '@angular/core';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';
import { TourText } from './tour-text.ts';

@Component({
  selector: 'cvl-tour-tasks-step',
  imports: [Icon, Panel, TourText],
  host: { class: 'cvl-beside' },
  template: `
    <section class="cvl-tour-board" data-board>
      @for (lane of lanes; track lane) {
        <div [attr.data-lane]="lane">
          <h2><span class="truncate">{{ lane }}</span><span>1</span></h2>
          @switch (lane) {
            @case ('To-Do') {
              <div cvlPanel="sm">Summarize the Q3 research</div>
            }
            @case ('Scheduled') {
              <div cvlPanel="sm">
                Digest
                <p class="cvl-meta"><cvl-icon name="lucideClock" size="12" />Monday 9:00</p>
              </div>
            }
            @case ('Running') {
              <div cvlPanel="sm" class="text-primary"><i class="cvl-tour-pulse"></i>Morning brief</div>
            }
            @case ('Your turn') {
              <div cvlPanel="sm" data-your-turn-card>
                Assistant proposed an edit to Pricing.md
                <p>
                  <span class="cvl-tour-mark" data-filled role="img" aria-label="Apply"
                    ><cvl-icon name="lucideCheck" size="12"
                  /></span>
                  <span class="cvl-tour-mark" role="img" aria-label="Reject"
                    ><cvl-icon name="lucideX" size="12"
                  /></span>
                </p>
              </div>
            }
          }
        </div>
      }
    </section>
    <cvl-tour-text tag="03 · Tasks" heading="Hand over work">
      Hand a task to an agent and get on with your day. For anything that repeats, like a Monday digest, set a schedule
      once and it takes care of itself.
    </cvl-tour-text>
  `,
})
export class TourTasksStepComponent {
  protected readonly lanes = ['To-Do', 'Scheduled', 'Running', 'Your turn'] as const;
}
