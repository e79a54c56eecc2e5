import { Directive } from '@angular/core';

/** A part that scrolls by itself, with a thin bar that keeps out of the way. */
@Directive({ selector: '[cvlScrollArea]', host: { class: 'cvl-scroll' } })
export class ScrollArea {}
