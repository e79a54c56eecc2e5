import { Directive } from '@angular/core';

/** Keeps the styles of themes out of a region that asks for consent: they cannot hide or reword what it says. */
@Directive({ selector: '[cvlSecureRoot]', host: { class: 'cvl-secure-root' } })
export class SecureRoot {}
