import { Directive } from '@angular/core';

/** The square behind the icon (20) of something that is neither an agent nor a person. */
@Directive({ selector: '[cvlIconTile]', host: { class: 'cvl-avatar', 'data-size': 'lg' } })
export class IconTile {}
