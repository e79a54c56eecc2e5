import {
  afterRenderEffect,
  ApplicationRef,
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { LUCIDE_NAMES } from '../../generated/lucide-names.ts';
import { placeAfter } from '../../ui/behaviour/roving.ts';
import { AGENT_COLORS } from '../../ui/agents/agent-identity.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { lucideName } from '../../ui/icons/icon-name.ts';
import { Icon } from '../../ui/icons/icon.ts';

/** As files name them: "lucideTrash2" is "trash-2". */
const ICONS = LUCIDE_NAMES.split(' ').map((icon) => ({
  icon,
  name: icon
    .slice('lucide'.length)
    .replace(/(?<=.)[A-Z]|(?<=[A-Za-z][a-z]|[A-Z])\d/g, '-$&')
    .toLowerCase(),
}));

/** More than is in sight. All icons at once would hold the page up for longer than everything else on it. */
const DRAWN_AT_ONCE = 120;

/** The icon and the colour by which an agent is known. */
@Component({
  selector: 'cvl-agent-face',
  imports: [Icon, TextInput],
  host: { class: 'cvl-agent-face', role: 'group', 'aria-label': 'Icon and color', '[style.--agent]': 'color()' },
  template: `
    <span class="font-medium">Icon and color</span>
    <input
      cvlInput
      type="search"
      aria-label="Search icons"
      placeholder="Search icons"
      (input)="query.set($any($event.target).value)"
    />
    <div #grid class="cvl-icon-grid" role="group" aria-label="Icon" (keydown)="move($event)" (scroll)="drawMore()">
      @for (choice of shown(); track choice.icon) {
        <button
          type="button"
          [attr.aria-label]="'Icon: ' + choice.name"
          [attr.aria-pressed]="choice.icon === chosen()"
          [tabIndex]="$index === entry() ? 0 : -1"
          (click)="iconChange.emit(choice.icon === chosen() ? null : choice.name)"
        >
          <cvl-icon [name]="choice.icon" />
        </button>
      } @empty {
        <p class="cvl-meta">No icon matches that.</p>
      }
    </div>
    <div class="cvl-agent-colours" role="group" aria-label="Color">
      @for (choice of colors; track choice.hex) {
        <button
          type="button"
          [style.--agent]="choice.hex"
          [attr.aria-label]="choice.name"
          [attr.aria-pressed]="choice.hex === color()"
          (click)="colorChange.emit(choice.hex === color() ? null : choice.hex)"
        ></button>
      }
    </div>
  `,
})
export class AgentFaceComponent {
  readonly icon = input.required<string | null>();
  readonly color = input.required<string | null>();
  readonly iconChange = output<string | null>();
  readonly colorChange = output<string | null>();

  protected readonly colors = AGENT_COLORS;
  protected readonly query = signal('');
  readonly #found = computed(() => {
    const query = this.query().trim().toLowerCase();
    return query ? ICONS.filter(({ name }) => name.includes(query)) : ICONS;
  });
  protected readonly chosen = computed(() => this.icon() && lucideName(this.icon()!));
  readonly #place = computed(() => this.#found().findIndex(({ icon }) => icon === this.chosen()));
  /** How far the person has come. */
  readonly #reach = linkedSignal({ source: this.#found, computation: () => 0 });
  protected readonly shown = computed(() =>
    this.#found().slice(0, Math.max(this.#reach(), this.#place()) + DRAWN_AT_ONCE),
  );
  /** The one icon that the Tab key reaches; arrows lead to the others. */
  protected readonly entry = computed(() => Math.max(0, this.#place()));
  readonly #app = inject(ApplicationRef);
  private readonly grid = viewChild.required<ElementRef<HTMLElement>>('grid');

  constructor() {
    afterRenderEffect(() => {
      this.chosen();
      this.#found();
      this.#showChosen(this.grid().nativeElement);
    });
  }

  protected drawMore(): void {
    const { scrollTop, clientHeight, scrollHeight } = this.grid().nativeElement;
    if (scrollHeight - scrollTop < 3 * clientHeight) this.#reach.set(this.shown().length);
  }

  protected move(event: KeyboardEvent): void {
    const grid = this.grid().nativeElement;
    const buttons = [...grid.querySelectorAll('button')];
    const columns = buttons.filter((button) => button.offsetTop === buttons[0]!.offsetTop).length;
    const at = buttons.indexOf(event.target as HTMLButtonElement);
    const down = { ArrowDown: columns, ArrowUp: -columns }[event.key];
    const next = down === undefined ? placeAfter(event.key, at, this.#found().length) : at + down;
    if (next === undefined) return;
    event.preventDefault();
    if (next >= buttons.length) {
      this.#reach.set(next);
      this.#app.tick();
    }
    grid.querySelectorAll('button')[next]?.focus();
  }

  /** Just inside the upper edge, unless it is in sight already. */
  #showChosen(grid: HTMLElement): void {
    const pressed = grid.querySelector<HTMLElement>('[aria-pressed=true]');
    if (!pressed) {
      grid.scrollTop = 0;
      return;
    }
    const space = Number.parseFloat(getComputedStyle(grid).paddingTop);
    const top = pressed.offsetTop - grid.offsetTop - grid.clientTop - grid.scrollTop;
    if (top < space || top + pressed.offsetHeight > grid.clientHeight) grid.scrollTop += top - space;
  }
}
