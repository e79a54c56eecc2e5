import { TestBed } from '@angular/core/testing';
import { ActivityRegistry } from '../engine/activity-registry.ts';
import { ActivityIndicatorComponent } from './activity-indicator.ts';
import { CountBadgeComponent } from './count-badge.ts';

test('one piece of work is named, several are counted and listed', async () => {
  const activity = TestBed.inject(ActivityRegistry);
  const fixture = TestBed.createComponent(ActivityIndicatorComponent);
  const shown = async (): Promise<string> => {
    await fixture.whenStable();
    return (fixture.nativeElement as HTMLElement).textContent.trim();
  };
  const begin = (id: string) => activity.begin({ kind: 'agent', id, label: id, startedAt: Date.now() - 61_000 });
  const list = (): string | undefined =>
    document.querySelector('.cvl-popover')?.textContent.replaceAll(/\s+/g, ' ').trim();
  expect(await shown()).toBe('');
  begin('Scout');
  activity.update('agent', 'Scout', { detail: '2 pages' });
  expect(await shown()).toBe('Scout · 2 pages');

  begin('Quill');
  expect(await shown()).toBe('2 in progress…');
  (fixture.nativeElement as HTMLElement).querySelector('button')!.click();
  await fixture.whenStable();
  expect(list()).toBe('Scout · 2 pages1m 1sQuill1m 1s');
  activity.end('agent', 'Scout');
  expect([await shown(), list()]).toEqual(['Quill', undefined]);
  begin('Tally');
  expect([await shown(), list()]).toEqual(['2 in progress…', undefined]);
});

test('a badge bumps when there is more, not when it first appears with a number', async () => {
  const fixture = TestBed.createComponent(CountBadgeComponent);
  const bumps: boolean[] = [];
  for (const count of [5, 6, 4, 0, 2]) {
    fixture.componentRef.setInput('count', count);
    await fixture.whenStable();
    const pill = (fixture.nativeElement as HTMLElement).querySelector('.cvl-count');
    bumps.push(pill?.classList.contains('cvl-bumps') ?? false);
    pill?.dispatchEvent(new Event('animationend'));
  }
  expect(bumps).toEqual([false, true, false, false, true]);
});
