import { Component } from '@angular/core';
import { Button, type ButtonVariant } from '../ui/controls/button.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { Icon } from '../ui/icons/icon.ts';

@Component({
  selector: 'cvl-gallery-buttons',
  imports: [Button, Icon, IconButton],
  host: { class: 'contents' },
  template: `
    <div class="grid grid-cols-[88px_repeat(5,max-content)] items-center gap-x-3 gap-y-2.5">
      @for (head of ['', 'Rest', 'Hover', 'Focus', 'Disabled', 'Small, large']; track head) {
        <span class="text-meta text-muted-foreground">{{ head }}</span>
      }
      @for (row of rows; track row.variant) {
        <span class="text-meta text-muted-foreground">{{ row.name }}</span>
        <button cvlButton [variant]="row.variant">{{ row.label }}</button>
        <button cvlButton [variant]="row.variant" data-shown="hover">{{ row.label }}</button>
        <button cvlButton [variant]="row.variant" data-shown="focus-visible">{{ row.label }}</button>
        <button cvlButton [variant]="row.variant" disabled>{{ row.label }}</button>
        <span class="flex items-center gap-2">
          <button cvlButton [variant]="row.variant" size="sm">{{ row.label }}</button>
          <button cvlButton [variant]="row.variant" size="lg">{{ row.label }}</button>
        </span>
      }
    </div>
    <div class="flex flex-wrap items-center gap-3">
      <button cvlIconButton="lucideSearch" aria-label="Search"></button>
      <button cvlIconButton="lucideSearch" aria-label="Search" data-shown="hover"></button>
      <button cvlIconButton="lucideSearch" aria-label="Search" data-shown="focus-visible"></button>
      <button cvlIconButton="lucideSearch" aria-label="Search" aria-pressed="true"></button>
      <button cvlIconButton="lucideSearch" aria-label="Search" disabled></button>
      <button cvlIconButton="lucideEllipsis" small aria-label="More"></button>
      <button cvlButton size="icon" aria-label="Send"><cvl-icon name="lucideArrowUp" size="14" /></button>
      <span class="text-meta text-muted-foreground">Icon: rest, hover, focus, pressed, disabled, small, filled</span>
      <span class="flex-1"></span>
      <span class="cvl-button-group" role="group" aria-label="Undo and redo">
        <button cvlButton variant="outline">Undo</button>
        <button cvlButton variant="outline">Redo</button>
      </span>
      <a class="cvl-link" href="gallery">Link</a>
    </div>
  `,
})
export class ButtonsSection {
  protected readonly rows: { variant: ButtonVariant; name: string; label: string }[] = [
    { variant: 'default', name: 'Default', label: 'Apply' },
    { variant: 'outline', name: 'Outline', label: 'Reject' },
    { variant: 'secondary', name: 'Secondary', label: 'Send' },
    { variant: 'ghost', name: 'Ghost', label: 'Dismiss' },
    { variant: 'destructive', name: 'Destructive', label: 'Delete' },
  ];
}
