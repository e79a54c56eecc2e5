/*
 * Shows the team's agents as cards, with a library below from which more can be added. One search
 * box filters both lists through a shared matching function. Team members come straight from the
 * engine's signal, while the library is fetched when the component is created and again each time
 * an offer is opened. An offer disappears from the library once some agent in the team carries its
 * slug, so adding an agent moves it from the lower list to the upper without further work here.
 */
import { Component, computed, inject, signal } from '@angular/core';
import type { LibraryAgent, Persona } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { LIBRARY_SECTIONS, type LibrarySection } from '@corvelane/protocol/model/agents/library-agents';
import { cronToHuman } from '@corvelane/protocol/util/schedule-words';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { Button } from '../../ui/controls/button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { isPersonalPath } from '../../ui/format/files.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { agentChanges } from '../agent-changes.ts';
import { routineLabel } from '../routines/routine-labels.ts';
import { LibraryAgentDialogComponent } from './library-agent-dialog.ts';

/**
 * Typed over every `LibrarySection`, so a section added to the protocol without a label here fails
 * to compile. The display order does not come from this object but from `LIBRARY_SECTIONS`.
 */
const SECTION_LABELS: Readonly<Record<LibrarySection, string>> = {
  knowledge: 'Knowledge',
  research: 'Research',
  writing: 'Writing and marketing',
  team: 'Team',
  personal: 'Personal',
};

/** Who is in the team, and who could be. */
@Component({
  selector: 'cvl-team-agents',
  imports: [AgentAvatarComponent, Badge, Button, Icon, Note, TextInput, Tooltip],
  host: { class: 'cvl-team-part' },
  template: `
    @if (engine.shadowedPersonas(); as shadowed) {
      @if (shadowed.length) {
        <p cvlNote="warning">
          These files carry the id the app keeps for its own assistant, so they are ignored:
          <b>{{ shadowed.join(', ') }}</b>. Change that <code>id</code> in the file to use it as an agent.
        </p>
      }
    }
    <div class="flex items-center gap-2">
      <label class="cvl-search-box flex-1">
        <cvl-icon name="lucideSearch" size="14" />
        <input
          cvlInput
          type="search"
          aria-label="Search by name or role"
          placeholder="Search by name or role"
          [value]="query()"
          (input)="query.set($any($event.target).value)"
        />
      </label>
      <button cvlButton (click)="ui.newAgent()"><cvl-icon name="lucidePlus" size="12" />New agent</button>
    </div>
    @if (agents().length) {
      <ul class="cvl-mates" aria-label="Agents">
        @for (agent of agents(); track agent.id) {
          <li class="cvl-card cvl-mate" [attr.data-resting]="agent.active ? null : ''">
            <cvl-agent-avatar size="lg" [agent]="agent" />
            <div>
              <header>
                <button class="cvl-opener" (click)="ui.openAgent(agent.id)">{{ agent.name }}</button>
                @if (!agent.active) {
                  <span
                    cvlBadge
                    cvlTooltip="Off duty: no routine, no recurring tasks, no chat. Switch it back on from its agent page."
                    >Inactive</span
                  >
                }
                @if (agent.isBuiltIn) {
                  <span
                    cvlBadge
                    cvlTooltip="Built into the app. It cannot be deleted, and its instructions ship with each release."
                    ><cvl-icon name="lucidePin" size="12" />Built in</span
                  >
                }
                @if (agent.isPersonal) {
                  <span cvlBadge cvlTooltip="In your personal folder: only you see it, in every workspace you open."
                    >Personal</span
                  >
                }
              </header>
              <p>{{ agent.role }}</p>
              <footer>
                <span class="flex-1">{{ agent.trusted ? 'Trusted, acts directly' : 'Proposes for review' }}</span>
                @if (agent.routine; as routine) {
                  <span
                    class="max-w-full"
                    [cvlBadge]="routine.isRunning ? 'accent' : 'soft'"
                    [cvlTooltip]="routine.state"
                    ><cvl-icon name="lucideZap" size="12" /><span class="truncate">{{ routine.label }}</span></span
                  >
                }
              </footer>
            </div>
          </li>
        }
      </ul>
    } @else {
      <p class="cvl-no-match">No agents yet. Add one from the library.</p>
    }
    @if (sections().length) {
      <section class="cvl-agent-library" aria-labelledby="agent-library">
        <h2 id="agent-library">Add from the library</h2>
        <p class="cvl-meta">
          An agent is an AI set up for one kind of work, with its own instructions, memory and permissions. Chat with
          it, give it tasks, or let it run on a schedule.
        </p>
        @for (section of sections(); track section.label) {
          <h3 class="cvl-section">{{ section.label }}</h3>
          <ul class="cvl-mates" [attr.aria-label]="section.label">
            @for (offer of section.agents; track offer.slug) {
              <li class="cvl-card cvl-mate">
                <cvl-agent-avatar
                  size="lg"
                  [agent]="{ id: offer.slug, name: offer.name, icon: offer.icon, color: offer.color }"
                />
                <div>
                  <header>
                    <button class="cvl-opener" [attr.data-agent]="offer.slug" (click)="add(offer.slug)">
                      {{ offer.name }}
                    </button>
                  </header>
                  <span class="cvl-meta">{{ runsOf(offer) }}</span>
                  <p class="cvl-meta">{{ offer.role }}</p>
                </div>
              </li>
            }
          </ul>
        }
      </section>
    }
  `,
})
export class TeamAgentsComponent {
  /**
   * Declared before `#changes`, whose initialiser uses it.
   */
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  readonly #changes = agentChanges(this.engine);
  readonly #dialogs = inject(DialogService);

  protected readonly query = signal('');
  /**
   * Yields a function, so the search text is normalised once per change and not once per agent.
   * Typing " Res " becomes "res" and finds the role "Researcher". A search of nothing but spaces
   * is trimmed away and matches everyone. A missing role counts as empty text, so the "Agent" that
   * a card shows in its place is not searched.
   */
  readonly #matches = computed(() => {
    const query = this.query().trim().toLowerCase();
    return ({ name, role = '' }: { name: string; role?: string | undefined }): boolean =>
      name.toLowerCase().includes(query) || role.toLowerCase().includes(query);
  });
  /**
   * Filters before building cards, so the search sees the agent's own name and role, and no card
   * is made for an agent that will not be shown.
   */
  protected readonly agents = computed(() =>
    this.engine
      .personas()
      .filter(this.#matches())
      .map((persona) => this.#card(persona)),
  );

  /**
   * Starts empty, which hides the whole library section until the first read has arrived.
   */
  readonly #library = signal<readonly LibraryAgent[]>([]);
  /**
   * Depends on the team, the library and the search, so a change in any of them regroups the
   * offers.
   */
  protected readonly sections = computed(() => {
    // The slugs already taken. Agents that did not come from the library contribute undefined,
    // which equals no slug and so hides nothing.
    const held = new Set(this.engine.personas().map(({ library }) => library));
    const offers = this.#library().filter((agent) => !held.has(agent.slug) && this.#matches()(agent));
    // Goes through the sections in their fixed order and then drops the empty ones, so no heading
    // stands above an empty list. If a search fits just one research offer, the result is a single
    // "Research" group with one agent.
    return LIBRARY_SECTIONS.map((section) => ({
      label: SECTION_LABELS[section],
      agents: offers.filter((agent) => agent.section === section),
    })).filter(({ agents }) => agents.length > 0);
  });

  constructor() {
    // A constructor cannot await, so the read is handed over with a label and the page renders
    // meanwhile. The result arrives through the `#library` signal.
    inBackground('Reading the library of agents', this.#readLibrary());
  }

  /**
   * An offer without a schedule does not run by itself, so the card says that it works on request.
   */
  protected readonly runsOf = ({ schedule }: LibraryAgent): string =>
    schedule ? cronToHuman(schedule) : 'When you ask';

  /** Read anew, so that the dialog says which folders are there already. */
  protected async add(slug: string): Promise<void> {
    // The entry is looked up in the fresh list, not in the one on screen. A slug that has since
    // left the library is not found, and then no dialog opens.
    const agent = (await this.#readLibrary()).find((entry) => entry.slug === slug);
    if (agent)
      await this.#dialogs.open(LibraryAgentDialogComponent, { size: 'md', closeButton: false, context: agent });
  }

  /**
   * Both stores and returns the list: the constructor relies on the signal, while `add` needs the
   * entries at once. If the read fails, the signal is not touched and the earlier list stays on
   * screen.
   */
  async #readLibrary(): Promise<readonly LibraryAgent[]> {
    const agents = await this.#changes.agentLibrary();
    this.#library.set(agents);
    return agents;
  }

  /**
   * Flattens an agent into what its card needs, so the template has no defaults or routine states
   * to work out.
   */
  #card(persona: Persona) {
    // A missing `active` counts as on, so an agent is shown as inactive only when that is stated.
    const { id, name, icon, color, role, active = true, trusted, path, routine } = persona;
    const isOn = this.engine.routineOn(id);
    // Wording for an active agent only; an inactive one gets its own text below, whatever this
    // says.
    const paused = isOn ? 'Routine' : 'Routine paused';
    // The routine badge needs both the routine switched on and the agent active. On and active
    // gives "Routine" with the accent; off and active gives "Routine paused"; on but inactive
    // gives the held text and no accent. Without a routine the field stays empty and the template
    // leaves the badge out. `||` is used for the role so that an empty one also falls back to
    // "Agent".
    return {
      id,
      name,
      icon,
      color,
      role: role || 'Agent',
      active,
      trusted,
      isBuiltIn: id === ASSISTANT_ID,
      isPersonal: isPersonalPath(path),
      routine: routine && {
        label: routineLabel(routine),
        isRunning: isOn && active,
        state: active ? paused : 'Routine held: this agent is inactive',
      },
    };
  }
}
