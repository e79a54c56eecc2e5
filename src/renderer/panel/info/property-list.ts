import { Component, computed, type ElementRef, input, signal, viewChild } from '@angular/core';
import { ProseLinks } from '../../app/markdown/prose-links.ts';
import { Button } from '../../ui/controls/button.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { GhostInput, TextInput } from '../../ui/controls/input.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { EntryField, InPlace } from './in-place.ts';
import type { PageFacts } from './page-facts.ts';
import { coerce, isReserved, type ListItem, propertyRows } from './properties.ts';

/** The frontmatter of a page, to read and to edit. */
@Component({
  selector: 'cvl-property-list',
  imports: [Button, EntryField, GhostInput, Icon, IconButton, InPlace, ProseLinks, TextInput, Tooltip],
  host: { class: 'block' },
  template: `
    <h3 class="cvl-panel-heading">
      <span class="grow">Properties</span>
      <button
        cvlIconButton="lucidePlus"
        small
        edge="end"
        cvlTooltip="Add property"
        [attr.aria-expanded]="adding()"
        (click)="adding.set(!adding())"
      ></button>
    </h3>
    @for (row of rows(); track row.key + row.kind) {
      <div class="cvl-property">
        <span class="cvl-label text-muted-foreground" [cvlTooltip]="row.key">{{ row.key }}</span>
        @switch (row.kind) {
          @case ('text') {
            <input
              cvlGhostInput
              autocomplete="off"
              [attr.aria-label]="row.key"
              [cvlInPlace]="row.display"
              [cvlInPlaceCommit]="saver(row.key)"
            />
          }
          @case ('list') {
            <span class="flex flex-wrap items-center gap-1" cvlProseLinks>
              @for (item of row.items; track $index) {
                <span class="cvl-chip">
                  @if (item.page) {
                    <a class="cvl-link" href="" [attr.data-page]="item.page" [cvlTooltip]="'Open ' + item.page">{{
                      item.text
                    }}</a>
                  } @else {
                    {{ item.text }}
                  }
                  <button [cvlTooltip]="removal(item, row.key)" (click)="removeItem(row.key, $index)">
                    <cvl-icon name="lucideX" size="12" />
                  </button>
                </span>
              }
              <input
                class="cvl-panel-entry"
                placeholder="+ item"
                autocomplete="off"
                [attr.aria-label]="'Add to ' + row.key"
                (cvlEntry)="addItem(row.key, $event)"
              />
            </span>
          }
          @default {
            <span class="cvl-label px-1.5 text-muted-foreground">{{ row.display }}</span>
          }
        }
        <button
          cvlIconButton="lucideX"
          small
          iconSize="12"
          class="cvl-shy"
          [cvlTooltip]="'Remove ' + row.key"
          (click)="removeProp(row.key)"
        ></button>
      </div>
    } @empty {
      @if (!adding()) {
        <p class="text-muted-foreground">No properties yet.</p>
      }
    }
    @if (adding()) {
      <form class="mt-1 flex gap-1" (submit)="$event.preventDefault(); addProp(name.value, value.value)">
        <input cvlInput #name placeholder="name" aria-label="New property name" autocomplete="off" />
        <input cvlInput #value placeholder="value" aria-label="New property value" autocomplete="off" />
        <button cvlButton variant="outline" type="submit">Add</button>
      </form>
    }
  `,
})
export class PropertyList {
  readonly facts = input.required<PageFacts>();
  /** The notes for agents have a field of their own. */
  readonly hasNotes = input.required<boolean>();

  protected readonly adding = signal(false);
  protected readonly rows = computed(() => propertyRows(this.facts().frontmatter(), this.hasNotes()));
  private readonly name = viewChild<ElementRef<HTMLInputElement>>('name');

  /** Bound to the page of this moment, for a field that may outlive it. */
  protected saver(key: string): (typed: string) => void {
    const facts = this.facts();
    return (typed) =>
      void facts.change(() => {
        const stored = facts.frontmatter()[key];
        return stored === typed ? null : { [key]: coerce(stored, typed) };
      });
  }

  protected removal({ page, text }: ListItem, key: string): string {
    return `Remove ${page ?? text} from ${key}`;
  }

  protected addItem(key: string, typed: string): void {
    this.#changeList(key, (list) => [...list, typed]);
  }

  protected removeItem(key: string, index: number): void {
    this.#changeList(key, (list) => list.filter((_, place) => place !== index));
  }

  protected removeProp(key: string): void {
    void this.facts().change(() => ({ [key]: null }));
  }

  protected addProp(typed: string, value: string): void {
    const key = typed.trim();
    if (!key || key === 'title' || isReserved(key, this.hasNotes())) return this.name()?.nativeElement.focus();
    this.adding.set(false);
    void this.facts().change(() => ({ [key]: value }));
  }

  #changeList(key: string, change: (list: readonly unknown[]) => unknown[]): void {
    const facts = this.facts();
    void facts.change(() => {
      const stored = facts.frontmatter()[key];
      return { [key]: change(Array.isArray(stored) ? stored : []) };
    });
  }
}
