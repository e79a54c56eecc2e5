import { Component, computed, ElementRef, inject, viewChild } from '@angular/core';
import { type ConnectorGrantMode, isCanvasPath, parentPathOf, withoutTrailingSlash } from '@corvelane/protocol';
import type { ToolFamily } from '@corvelane/protocol/model/agents/personas';
import { EngineService } from '../../app/engine/engine-service.ts';
import { ConnectorTestService } from '../../parts/connectors/connector-test-service.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { Checkbox, Choice } from '../../ui/controls/choices.ts';
import { Combobox } from '../../ui/controls/combobox.ts';
import type { Option } from '../../ui/controls/options.ts';
import { TOGGLE } from '../../ui/controls/toggle.ts';
import { counted } from '../../ui/format/counted.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';
import { agentConnectorRows } from './agent-connectors.ts';
import { AgentEditing } from './agent-editing.ts';

/** What an agent may reach, and whom it may hand work to. */
@Component({
  selector: 'cvl-agent-access',
  imports: [AgentAvatarComponent, Badge, Checkbox, Choice, Combobox, Icon, TOGGLE, Tooltip],
  host: { class: 'contents' },
  template: `
    @let form = editing.form();
    <div class="cvl-field">
      <label for="agent-spaces">Folders and pages</label>
      <div class="cvl-input cvl-agent-spaces">
        @for (space of spaces(); track space.path) {
          <span class="cvl-chip">
            <cvl-icon [name]="space.icon" size="12" />{{ space.name }}
            <button type="button" [attr.aria-label]="'Remove ' + space.name" (click)="removeSpace(space.path)">
              <cvl-icon name="lucideX" size="12" />
            </button>
          </span>
        }
        <input
          #search
          id="agent-spaces"
          cvlComboboxLabel="Folders and pages"
          cvlComboboxEmpty="No folder or page matches."
          [cvlCombobox]="places()"
          [placeholder]="form.spaces.length ? '' : 'Whole workspace'"
          (picked)="addSpace($event.value)"
          (blur)="emptySearch()"
        />
      </div>
      <span class="cvl-hint">
        Folders and pages this agent can read and change. With none chosen it works across the whole workspace.
      </span>
    </div>
    <section class="cvl-form-part">
      <h2>Tools</h2>
      <div>
        @for (row of tools; track row.key) {
          @let off = row.key === 'artifacts' && !form.tools.write;
          <label cvlChoice [class.text-muted-foreground]="off">
            <input
              cvlCheckbox
              type="checkbox"
              [id]="'tool-' + row.key"
              [checked]="form.tools[row.key]"
              [disabled]="off"
              (change)="flipTool(row.key)"
            />
            <span>{{ row.name }}</span>
            <span class="cvl-meta">{{ row.help }}</span>
            <code>{{ row.tools }}</code>
          </label>
        }
      </div>
      <p class="cvl-hint">Memory, skills and hand-offs have their own switches.</p>
    </section>
    <section class="cvl-form-part">
      <h2>Connectors</h2>
      @if (connectors().length) {
        <div class="cvl-connector-grants">
          @for (row of connectors(); track row.id) {
            @let off = !row.isRemoved && !row.isConnected;
            <div>
              <label [class.text-muted-foreground]="off">
                <input
                  cvlCheckbox
                  type="checkbox"
                  [id]="'cnx-use-' + row.id"
                  [checked]="row.mode !== undefined"
                  [disabled]="off"
                  (change)="grant(row.id, row.mode ? null : 'read')"
                />
                <span class="truncate" cvlTooltipWhenCut [cvlTooltip]="row.name">{{ row.name }}</span>
              </label>
              @if (row.mode && !row.isRemoved) {
                <div
                  cvlToggleGroup
                  type="single"
                  [nullable]="false"
                  [value]="row.mode"
                  [attr.aria-label]="row.name + ' access'"
                  [cvlTooltip]="row.hasWrites ? '' : 'Every tool of this connector is read-only'"
                  (valueChange)="grant(row.id, $any($event))"
                >
                  <button cvlToggleItem type="button" value="read">Read-only</button>
                  <button cvlToggleItem type="button" value="change" [disabled]="!row.hasWrites">Full access</button>
                </div>
              } @else {
                <span></span>
              }
              <span class="cvl-meta">{{ row.status }}</span>
            </div>
          }
        </div>
      } @else {
        <p class="cvl-meta">
          No connectors set up on this computer yet. Connect one in <b>Settings → Integrations</b>, then switch it on
          here.
        </p>
      }
      <p class="cvl-hint">Each person connects for themselves.</p>
    </section>
    <section class="cvl-form-part">
      <h2>Skills</h2>
      <div>
        @for (skill of engine.skills(); track skill.key) {
          <label cvlChoice>
            <input
              cvlCheckbox
              type="checkbox"
              [id]="'skill-' + skill.key"
              [checked]="form.skills.includes(skill.key)"
              (change)="editing.edit({ skills: flipped(form.skills, skill.key) })"
            />
            <span>{{ skill.name }} <span class="cvl-meta">/{{ skill.key }}</span></span>
            <span class="cvl-meta">{{ skill.description }}</span>
          </label>
        } @empty {
          <p class="cvl-meta">
            No skills in this workspace yet. Create or install some in <b>Team → Skills</b>, then attach them here.
          </p>
        }
      </div>
      <p class="cvl-hint">Type / and the skill's key in a message to use it once.</p>
    </section>
    <section class="cvl-form-part">
      <header>
        <h2 class="flex-1">Collaborators</h2>
        <span class="cvl-meta">{{ handsTo() }}</span>
      </header>
      <div>
        @for (mate of teammates(); track mate.id) {
          @let resting = mate.active === false;
          <label class="cvl-agent-line" [class.text-muted-foreground]="resting">
            <input
              cvlCheckbox
              type="checkbox"
              [id]="'mate-' + mate.id"
              [checked]="form.collaborators.includes(mate.id)"
              [disabled]="resting"
              (change)="editing.edit({ collaborators: flipped(form.collaborators, mate.id) })"
            />
            <cvl-agent-avatar aria-hidden="true" [agent]="mate" />
            {{ mate.name }}
            <span class="cvl-meta">{{ mate.role }}</span>
            @if (resting) {
              <span
                cvlBadge
                cvlTooltip="Off duty. It stays listed so it can be switched back on; it can't be handed work until then."
                >Inactive</span
              >
            }
          </label>
        }
      </div>
      <p class="cvl-hint">
        {{ form.trusted ? 'Assignments are sent without approval.' : 'Assignments need your approval.' }}
      </p>
    </section>
  `,
})
export class AgentAccessComponent {
  protected readonly editing = inject(AgentEditing);
  protected readonly engine = inject(EngineService);
  readonly #connections = inject(ConnectorTestService).connections;
  private readonly search = viewChild.required('search', { read: ElementRef<HTMLInputElement> });

  protected readonly tools = TOOLS;
  protected readonly flipped = flipped;
  protected readonly spaces = computed(() =>
    this.editing.form().spaces.map((path) => {
      const isFolder = path.endsWith('/') || this.engine.scopeNode(path)?.kind === 'directory';
      return { path, name: this.engine.spaceName(path), icon: iconOf(path, isFolder) };
    }),
  );
  /** Those still to be chosen. */
  protected readonly places = computed((): Option[] => {
    const chosen = new Set(this.editing.form().spaces.map(withoutTrailingSlash));
    return this.engine
      .scopeTree()
      .filter(({ path }) => !chosen.has(withoutTrailingSlash(path)))
      .map(({ path, name, kind }) => ({
        value: path,
        label: name,
        detail: parentPathOf(path),
        icon: iconOf(path, kind === 'directory'),
      }));
  });
  protected readonly connectors = computed(() =>
    agentConnectorRows(this.engine.connectors(), this.#connections(), this.editing.form().connectors),
  );
  protected readonly teammates = computed(() => this.engine.personas().filter(({ id }) => id !== this.editing.id()));
  protected readonly handsTo = computed(() => {
    const { collaborators } = this.editing.form();
    const count = this.teammates().filter(({ id, active }) => active !== false && collaborators.includes(id)).length;
    return count ? `Can hand work to ${counted(count, 'agent')}` : 'Works alone';
  });

  protected emptySearch(): void {
    this.search().nativeElement.value = '';
  }

  protected addSpace(path: string): void {
    this.emptySearch();
    this.editing.edit({ spaces: [...this.editing.form().spaces, path] });
  }

  protected removeSpace(path: string): void {
    this.editing.edit({ spaces: this.editing.form().spaces.filter((other) => other !== path) });
  }

  protected flipTool(key: ToolFamily): void {
    const { tools } = this.editing.form();
    this.editing.edit({ tools: { ...tools, [key]: !tools[key] } });
  }

  protected grant(id: string, mode: ConnectorGrantMode | null): void {
    const { [id]: _, ...others } = this.editing.form().connectors;
    this.editing.edit({ connectors: mode ? { ...this.editing.form().connectors, [id]: mode } : others });
  }
}

const flipped = (chosen: readonly string[], one: string): string[] =>
  chosen.includes(one) ? chosen.filter((other) => other !== one) : [...chosen, one];

function iconOf(path: string, isFolder: boolean): string {
  if (isFolder) return 'lucideFolder';
  return isCanvasPath(path) ? 'lucidePalette' : 'lucideFileText';
}

const TOOLS: readonly { key: ToolFamily; name: string; tools: string; help: string }[] = [
  {
    key: 'read',
    name: 'Read workspace',
    tools: 'read_file · search_workspace · list_files · list_tags · read_history',
    help: 'Search, list and read pages in its spaces. Off, it sees only its instructions, its memory and the web.',
  },
  {
    key: 'write',
    name: 'Modify files',
    tools: 'write_file · edit_file · create_folder · move · delete_file',
    help: 'Create, edit, move and delete pages. Trusted decides whether a change applies at once or waits for review; trusted deletions go to the trash.',
  },
  {
    key: 'artifacts',
    name: 'Build artifacts',
    tools: 'write_file · edit_file → *.html',
    help: 'Create interactive HTML pages that open live in the workspace. Needs Modify files.',
  },
  {
    key: 'webFetch',
    name: 'Web fetch',
    tools: 'read_url',
    help: 'Read a web page by URL. The first time it opens a site, it asks you; after that the site stays approved.',
  },
  {
    key: 'webSearch',
    name: 'Web search',
    tools: 'web_search',
    help: "Search the web using the model's own search. Some models cannot do this, and the switch does nothing for them.",
  },
];
