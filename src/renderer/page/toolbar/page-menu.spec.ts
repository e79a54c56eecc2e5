import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { CommandRegistry } from '../../app/commands/command-registry.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { PageMenuComponent } from './page-menu.ts';

async function open(path: string) {
  const done: string[] = [];
  const favorites = signal(['Plan.md']);
  const runById = (id: string): void => {
    done.push(id);
    if (id === 'page.star') favorites.set([]);
  };
  const chords = [
    { id: 'page.rename', chord: 'f2' },
    { id: 'page.trash', chord: 'mod+backspace' },
  ];
  TestBed.configureTestingModule({
    providers: [
      { provide: CommandRegistry, useValue: { all: signal(chords), runById } },
      { provide: UiStateService, useValue: { openToRight: (opened: string) => done.push(`right ${opened}`) } },
      { provide: SettingsService, useValue: { favorites, deleteBehaviour: () => 'trash' } },
    ],
  });
  const menu = TestBed.createComponent(PageMenuComponent);
  menu.componentRef.setInput('islandId', 'island-1');
  menu.componentRef.setInput('path', path);
  await menu.whenStable();
  const show = async (): Promise<HTMLElement[]> => {
    (menu.nativeElement as HTMLElement).querySelector('button')!.click();
    await menu.whenStable();
    return [...document.querySelectorAll<HTMLElement>('.cvl-menu-item')];
  };
  const choose = async (label: string): Promise<void> => {
    (await show()).find((item) => item.textContent!.includes(label))!.click();
    await menu.whenStable();
  };
  const labels = async (): Promise<string[]> =>
    (await show()).map((item) => item.textContent!.trim().replace(/\s+/g, ' '));
  return { labels, choose, done };
}

test('a page can be shown in three ways, and more can be done with it', async () => {
  const { labels, choose, done } = await open('Plan.md');
  await choose('Open to the right');
  await choose('Remove from favorites');
  expect(done).toEqual(['right Plan.md', 'page.star']);
  expect((await labels()).join(', ')).toBe(
    'Write, Source, Read, Open to the right, Rename F2, Move to…, Add to favorites, Duplicate, Find…, ' +
      'Show outline, Show info, Show history, Copy path, Reveal in navigation, Reveal in Finder, Move to trash ⌘⌫',
  );
});

test('a folder with a page of its own has fewer actions', async () => {
  const { labels } = await open('Launch');
  expect((await labels()).slice(3).join(', ')).toBe(
    'Open to the right, Rename F2, Show outline, Show info, Show history, Copy path, Reveal in navigation, Reveal in Finder',
  );
});
