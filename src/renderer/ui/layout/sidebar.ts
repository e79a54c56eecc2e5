import { booleanAttribute, Directive, input, numberAttribute } from '@angular/core';

/** A row of navigation; where the person is, is a slip of the open page. */
@Directive({
  selector: 'button[cvlSidebarRow], a[cvlSidebarRow], [role=treeitem][cvlSidebarRow]',
  host: {
    class: 'cvl-sidebar-row',
    '[attr.aria-current]': 'active() ? "page" : null',
    '[attr.data-nested]': 'depth() || null',
    '[style.--depth]': 'depth() || null',
  },
})
export class SidebarRow {
  readonly active = input(false, { transform: booleanAttribute });
  /** How deep in a tree it stands; guide lines lead to it. */
  readonly depth = input(0, { transform: numberAttribute });
}

/** The line that names a group of rows, with what can be done with all of them. */
@Directive({ selector: '[cvlSidebarSection]', host: { class: 'cvl-sidebar-section' } })
export class SidebarSection {}

export const SIDEBAR = [SidebarRow, SidebarSection] as const;
