import { Component, inject } from '@angular/core';
import type { SettingsSectionId } from '@corvelane/protocol';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { Button } from '../ui/controls/button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { Panel } from '../ui/layout/panel.ts';

/** How Corvelane keeps the person's work, each topic with the way to the place where it lives. */
@Component({
  selector: 'cvl-help',
  imports: [Button, Icon, PageShell, Panel],
  template: `
    <div cvlPageShell>
      <h1 class="font-heading text-heading font-semibold tracking-tight">Help</h1>
      <div class="grid grid-cols-2 gap-3 max-[900px]:grid-cols-1">
        @for (topic of topics; track topic.title) {
          <section cvlPanel class="flex! flex-col gap-2">
            <h2 class="flex items-center gap-2 font-semibold">
              <cvl-icon class="text-faint" size="14" [name]="topic.icon" />{{ topic.title }}
            </h2>
            <p class="grow text-muted-foreground">{{ topic.body }}</p>
            <button cvlButton variant="ghost" size="sm" edge="start" class="self-start" (click)="topic.go()">
              {{ topic.cta }}
            </button>
          </section>
        }
        <section cvlPanel class="col-span-full flex! items-center gap-2">
          <cvl-icon class="text-faint" size="14" name="lucideKeyboard" />
          <span class="grow">Every keyboard shortcut, in one list.</span>
          <button cvlButton variant="outline" (click)="ui.openSettings('shortcuts')">Keyboard shortcuts</button>
        </section>
      </div>
    </div>
  `,
})
export class HelpComponent {
  protected readonly ui = inject(UiStateService);
  protected readonly topics = topics(this.ui);
}

function topics(ui: UiStateService) {
  const settings = (section: SettingsSectionId) => () => ui.openSettings(section);
  const team = (tab: 'agents' | 'routines' | 'skills') => () => {
    ui.teamTab.set(tab);
    return ui.go('team');
  };
  return [
    {
      icon: 'lucideBookOpen',
      title: 'Pages are plain markdown',
      body: 'Every page is a Markdown file in your workspace folder, so it opens in other editors too. Link pages with [[double brackets]], and add images and files to them.',
      cta: 'New page',
      go: ui.requestNewPage,
    },
    {
      icon: 'lucideHardDrive',
      title: 'Where files live',
      body: 'Your workspace is an ordinary folder. Corvelane keeps its own data, such as history, the search index and sync, in .corvelane/ inside it, and the trash in .corvelane/trash/.',
      cta: 'Storage settings',
      go: settings('storage'),
    },
    {
      icon: 'lucideCloud',
      title: 'Workspaces in iCloud Drive',
      body: 'A workspace in iCloud Drive has to stay downloaded on your Mac. On macOS 15 or later choose “Keep Downloaded” for the folder in Finder; before that, turn off “Optimize Mac Storage”.',
      cta: 'Storage settings',
      go: settings('storage'),
    },
    {
      icon: 'lucideUsers',
      title: 'Agents are pages under Team/Agents',
      body: 'Each agent is a page with its instructions and the tools it may use, shared and versioned like every other page. Change the page and you change the agent.',
      cta: 'Meet the team',
      go: team('agents'),
    },
    {
      icon: 'lucideShield',
      title: 'Trusted writes, others propose',
      body: 'A trusted agent writes straight to the page. What others change waits in “Your turn”, except in the folder of the project they work on. What a trusted agent deletes goes to the trash, where you can restore it.',
      cta: 'Meet the team',
      go: team('agents'),
    },
    {
      icon: 'lucideRepeat',
      title: 'Routines run agents on their own',
      body: "Routines start an agent on a schedule or after something happened. You find an agent's routines on its page under Team.",
      cta: 'Open Routines',
      go: team('routines'),
    },
    {
      icon: 'lucideCalendarClock',
      title: 'Scheduled tasks run agents',
      body: 'A task with a schedule starts its agent at the times you set, while Corvelane is open.',
      cta: 'Open Recurring',
      go: () => ui.openTasksView('recurring'),
    },
    {
      icon: 'lucideSparkles',
      title: 'Skills shape how agents work',
      body: "A skill is a SKILL.md under Team/Skills and travels with the workspace. Add it on an agent's page, or use it for one run by typing its slash key in a prompt.",
      cta: 'Open Skills',
      go: team('skills'),
    },
    {
      icon: 'lucideSearch',
      title: 'Search by words or by meaning',
      body: 'Search finds the words you type and what they mean: “money for the trip” finds the page on the travel budget. It runs on this computer, and no page is uploaded to be indexed.',
      cta: 'Search settings',
      go: settings('search'),
    },
    {
      icon: 'lucideTrash2',
      title: 'The trash waits until you empty it',
      body: 'Deleted pages and files stay in the trash until you empty it, and can be restored from there. If deletion is set to permanent in the settings, files are gone at once.',
      cta: 'Open Trash',
      go: () => ui.go('trash'),
    },
    {
      icon: 'lucideLayoutDashboard',
      title: 'Artifacts',
      body: 'An artifact is a live page that the assistant builds from your notes. It follows them as they change, and what it writes back waits for your approval.',
      cta: 'Open Home',
      go: ui.goHome,
    },
    {
      icon: 'lucideHistory',
      title: 'Review and history',
      body: 'Proposed changes wait in Tasks → Your turn until you apply or reject them; in a project’s folder its sessions write directly. History keeps every applied change and who made it. You can trim it under Settings → Storage.',
      cta: 'Open Tasks',
      go: () => ui.go('tasks'),
    },
    {
      icon: 'lucideFolderKanban',
      title: 'Projects',
      body: 'A project is a request with a definition of done and a monthly budget. A coordinator plans it, and agents work on it in its folder. Add a criterion or a message, and it picks up again.',
      cta: 'Open Projects',
      go: () => ui.openTasksView('projects'),
    },
  ];
}
