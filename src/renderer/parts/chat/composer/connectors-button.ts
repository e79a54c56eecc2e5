/*
 * Shows a menu of what the agents of one conversation may use: the web, top folders, connectors
 * and, where offered, the place they run on. Its switches keep no state of their own. Each one
 * reads the present values from the view, works out the complete new value and hands it to the
 * engine for the view's thread and agent; the check marks change when the view's signals do. The
 * place to run on is the exception, as it is only emitted for the parent to decide.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { personaById } from '../../../ui/agents/agent-identity.ts';
import type { RunsOn } from '@corvelane/protocol';
import type { ChatView } from '../../../app/engine/chat/chat-view.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { UiStateService } from '../../../app/navigation/ui-state-service.ts';
import { IconButton } from '../../../ui/controls/icon-button.ts';
import { MENU } from '../../../ui/overlays/menu.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import { ServiceLogo } from '../../connectors/service-logo.ts';
import { allFoldersOn, chatConnectorRows, folderIsOn, scopeSummary, scopeWith } from './chat-sources.ts';

/**
 * Null for the folders means no limit, while an empty list means that none is searched.
 */
interface Sources {
  webOff: boolean;
  scopeFolders: string[] | null;
}

/** Fences what the agents of one conversation may use. */
@Component({
  selector: 'cvl-connectors-button',
  imports: [IconButton, MENU, ServiceLogo, Tooltip],
  template: `
    <button
      cvlIconButton="lucideSlidersHorizontal"
      cvlTooltip="Connectors"
      [class.cvl-narrowed]="narrowed()"
      [cvlMenuTrigger]="menu"
    ></button>
    <ng-template #menu>
      <div cvlMenu class="w-72">
        @if (cloudOffered()) {
          <div cvlMenuGroup="Runs on">
            @for (place of places; track place.value) {
              <button
                cvlMenuRadio
                [icon]="place.icon"
                [checked]="place.value === runsOn()"
                (chosen)="place.value === runsOn() || runsOnChange.emit(place.value)"
              >
                {{ place.label }}
              </button>
            }
          </div>
          <hr />
        }
        <div cvlMenuGroup="Sources">
          <button cvlMenuCheckbox staysOpen [checked]="!sources().webOff" (chosen)="toggleWeb()">Web access</button>
          @if (folders().length) {
            <button cvlMenuItem [cvlMenuTrigger]="scope">
              <span class="flex items-center justify-between gap-3">
                Search in <span class="cvl-meta cvl-label text-end">{{ summary() }}</span>
              </span>
            </button>
          }
        </div>
        @if (connectors().length) {
          <hr />
          <button cvlMenuCheckbox staysOpen [checked]="!connectorsOff().length" (chosen)="toggleAllConnectors()">
            All connectors
          </button>
          @for (connector of connectors(); track connector.id) {
            <button
              cvlMenuCheckbox
              staysOpen
              [checked]="!connectorsOff().includes(connector.id)"
              (chosen)="toggleConnector(connector.id)"
            >
              <span class="flex items-center gap-2">
                @defer (on immediate) {
                  <cvl-service-logo aria-hidden="true" [catalog]="connector.catalog" [name]="connector.name" />
                } @placeholder {
                  <span class="size-4"></span>
                }
                {{ connector.name }}
              </span>
            </button>
          }
        }
        <hr />
        <button cvlMenuItem icon="lucidePlus" (chosen)="ui.goIntegrations()">Add connectors</button>
        <p class="cvl-hint px-2 py-1">Agents in this chat use only the sources and connectors switched on here.</p>
      </div>
    </ng-template>
    <ng-template #scope>
      <div cvlMenu>
        <button cvlMenuCheckbox staysOpen [checked]="allFolders()" (chosen)="toggleAllFolders()">All folders</button>
        @for (folder of folders(); track folder) {
          <button cvlMenuCheckbox staysOpen [checked]="isOn(folder)" (chosen)="toggleFolder(folder)">
            {{ folder }}
          </button>
        }
      </div>
    </ng-template>
  `,
})
export class ConnectorsButtonComponent {
  readonly #engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  /**
   * The default is the engine's own chat, so `#engine` has to be declared above this field.
   */
  readonly view = input<ChatView>(this.#engine.chat);
  /**
   * Shown as given. A choice goes out through `runsOnChange`, and the mark moves only when the
   * parent changes this input.
   */
  readonly runsOn = input<RunsOn>('device');
  readonly cloudOffered = input(false);
  readonly runsOnChange = output<RunsOn>();

  /**
   * `as const` keeps the values as literals, so that the template can emit them as `RunsOn`.
   */
  protected readonly places = [
    { value: 'device', label: 'This device', icon: 'lucideLaptop' },
    { value: 'cloud', label: 'Cloud', icon: 'lucideCloud' },
  ] as const;

  protected readonly sources = computed((): Sources => {
    const { webOff, scopeFolders } = this.view();
    const folders = scopeFolders();
    // Null has to stay null here. An empty list is truthy and is copied as an empty list, so the
    // two meanings are not mixed up.
    return { webOff: webOff(), scopeFolders: folders && [...folders] };
  });
  protected readonly connectorsOff = computed(() => this.view().connectorsOff());

  /**
   * Only folders at the top are offered: "Notes" stays, "Notes/2024" does not.
   */
  protected readonly folders = computed(() => this.#engine.folderList().filter((path) => !path.includes('/')));
  protected readonly connectors = computed(() =>
    chatConnectorRows(
      personaById(this.#engine.personas(), this.view().agentId()),
      this.#engine.connectors(),
      this.#engine.connectorConnections(),
    ),
  );
  protected readonly summary = computed(() => scopeSummary(this.sources().scopeFolders));
  protected readonly allFolders = computed(() => allFoldersOn(this.sources().scopeFolders, this.folders()));
  /**
   * Marks the button when anything is fenced off. An id that is switched off but belongs to none
   * of the connectors listed here does not count.
   */
  protected readonly narrowed = computed(
    () =>
      this.sources().webOff ||
      !this.allFolders() ||
      this.connectors().some(({ id }) => this.connectorsOff().includes(id)),
  );

  protected isOn(folder: string): boolean {
    return folderIsOn(this.sources().scopeFolders, folder);
  }

  protected toggleWeb(): void {
    // Both sources are saved together, so the folders go along unchanged. Without them the call
    // would not say what becomes of the scope.
    this.#send({ ...this.sources(), webOff: !this.sources().webOff });
  }

  protected toggleAllFolders(): void {
    // From all to none, and from anything less than all back to no limit. With two of three
    // folders on, the first press gives null and the next one an empty list.
    this.#send({ ...this.sources(), scopeFolders: this.allFolders() ? [] : null });
  }

  protected toggleFolder(folder: string): void {
    const { webOff, scopeFolders } = this.sources();
    // The folder's new state is the opposite of what `isOn` says now, and the list of folders goes
    // along with the scope because a scope of null names none.
    this.#send({ webOff, scopeFolders: scopeWith(scopeFolders, this.folders(), folder, !this.isOn(folder)) });
  }

  protected toggleAllConnectors(): void {
    // If even one is off, everything is switched on first. With a, b and c listed and b off, a
    // press sends an empty list; pressed again after that has arrived, it sends a, b and c.
    this.#switchOff(this.connectorsOff().length ? [] : this.connectors().map(({ id }) => id));
  }

  protected toggleConnector(id: string): void {
    const off = this.connectorsOff();
    // Builds a new list in both cases, so the one that the view's signal holds is not changed in
    // place.
    this.#switchOff(off.includes(id) ? off.filter((other) => other !== id) : [...off, id]);
  }

  // A failure is told by the window's error handler, as for everything that nobody awaits.

  #send({ webOff, scopeFolders }: Sources): void {
    // Thread and agent are read at the moment of the click, so the change goes to the conversation
    // that the view shows then.
    const { threadId, agentId } = this.view();
    void this.#engine.setThreadSources(threadId(), agentId(), { webOff, scopeFolders });
  }

  #switchOff(ids: string[]): void {
    const { threadId, agentId } = this.view();
    // The ids replace the whole list of what is off, they are not added to it. Callers therefore
    // pass every id that should stay off.
    void this.#engine.setThreadConnectorsOff(threadId(), agentId(), ids);
  }
}
