import { Component } from '@angular/core';

@Component({
  selector: 'cvl-gallery-colour',
  host: { class: 'grid grid-cols-8 gap-3' },
  template: `
    @for (name of names; track name) {
      <span class="grid gap-1.5 text-tiny text-muted-foreground">
        <i class="h-9 rounded-md inset-ring inset-ring-line" [style.background]="'var(--' + name + ')'"></i>
        {{ name }}
      </span>
    }
  `,
})
export class ColourSection {
  protected readonly names = [
    'cvl-app-bg cvl-panel background card popover secondary muted accent',
    'border input foreground muted-foreground primary destructive cvl-warning ring',
    'hue-red hue-orange hue-yellow hue-green hue-teal hue-blue hue-purple hue-pink',
  ].flatMap((row) => row.split(' '));
}
