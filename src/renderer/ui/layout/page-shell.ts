import { Directive } from '@angular/core';

/** The one centred, scrolling column of a screen that is not a page. */
@Directive({ selector: '[cvlPageShell]', host: { class: 'cvl-page-shell' } })
export class PageShell {}
