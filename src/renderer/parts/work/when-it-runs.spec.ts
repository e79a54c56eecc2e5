import { Component, signal } from '@angular/core';
import { type ComponentFixture, TestBed } from '@angular/core/testing';
import type { EventSubscription } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { CronPickerComponent } from './cron-picker.ts';
import { EventTriggersComponent } from './event-triggers.ts';

@Component({
  imports: [CronPickerComponent, EventTriggersComponent],
  template: `
    <cvl-cron-picker [allowNone]="allowNone()" [value]="cron()" (valueChange)="cron.set($event)" />
    <cvl-event-triggers [value]="events()" (valueChange)="events.set($event)" />
  `,
})
class Form {
  readonly allowNone = signal(false);
  readonly cron = signal('30 18 * * 5');
  readonly events = signal<EventSubscription[]>([]);
}

let fixture: ComponentFixture<Form>;
const told: string[] = [];
const page = (): HTMLElement => fixture.nativeElement as HTMLElement;
const echo = (): string | undefined => page().querySelector('[role=status]')?.textContent?.trim();

async function press(name: string, within: ParentNode = page()): Promise<void> {
  const named = [...within.querySelectorAll<HTMLElement>('button, [role=option]')].filter(
    (element) => (element.ariaLabel ?? element.getAttribute('aria-label') ?? element.textContent?.trim()) === name,
  );
  expect(named.length, name).toBeGreaterThan(0);
  named[0]!.click();
  await fixture.whenStable();
}
async function choose(control: string, option: string): Promise<void> {
  await press(control);
  await press(option, document);
}

beforeEach(async () => {
  told.length = 0;
  TestBed.configureTestingModule({
    providers: [
      {
        provide: EngineService,
        useValue: {
          tagList: async () => [{ tag: 'urgent', count: 2 }],
          folderTree: signal([
            { path: 'Launch', depth: 0 },
            { path: 'Launch/Reviewers', depth: 1 },
          ]),
        },
      },
      { provide: ToastService, useValue: { info: (text: string) => told.push(text) } },
    ],
  });
  fixture = TestBed.createComponent(Form);
  await fixture.whenStable();
});

it('says a schedule back in words, whichever kind is chosen', async () => {
  const { cron } = fixture.componentInstance;
  expect(echo()).toBe('Every Friday at 18:30');
  await press('Monthly');
  expect([cron(), echo()]).toEqual(['30 18 1 * *', 'Every month on the 1st at 18:30']);
  await choose('Hour', '07');
  await press('Weekly');
  expect([cron(), echo()]).toEqual(['30 7 * * 1', 'Every Monday at 07:30']);

  // A text that reads like one of the familiar kinds stays a text while somebody writes it.
  await press('Custom');
  const field = page().querySelector('input')!;
  for (const text of ['0 9 * * *', '', '7 9 * * 1,3']) {
    field.value = text;
    field.dispatchEvent(new Event('input'));
    await fixture.whenStable();
    expect(page().querySelector('input')).toBe(field);
    expect(cron()).toBe(text || '0 9 * * *');
  }
});

it('can have no schedule, and begins from weekdays', async () => {
  const { cron, allowNone } = fixture.componentInstance;
  allowNone.set(true);
  await fixture.whenStable();
  await press('No schedule');
  expect([cron(), echo()]).toEqual(['', undefined]);
  await press('Daily');
  expect(cron()).toBe('0 9 * * *');
});

it('adds one event for each folder, none twice', async () => {
  const { events } = fixture.componentInstance;
  await press('Add');
  await press('Add');
  expect(told).toEqual(['That event is already in the list.']);
  await press('Folder: Any folder');
  await press('Launch', document);
  await press('Reviewers', document);
  await choose('Tag', 'urgent');
  await press('Add');
  const [event, tag] = ['page.changed', 'urgent'];
  expect(events()).toEqual([{ event }, { event, in: 'Launch', tag }, { event, in: 'Launch/Reviewers', tag }]);

  await press('Folder: Any folder');
  await press('Launch', document);
  await choose('Event', 'A run fails');
  await press('Add');
  await press('Remove: When a page or file is changed');
  expect(events().slice(1)).toEqual([{ event, in: 'Launch/Reviewers', tag }, { event: 'run.failed' }]);
});
