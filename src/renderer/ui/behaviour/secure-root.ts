import { DestroyRef, Directive, inject, Service, signal } from '@angular/core';

/** The questions of trust that are on the screen. */
@Service()
export class TrustQuestions {
  readonly open = signal(0);
}

/** A region that asks for trust: it keeps the application's own look, whatever a theme brings. */
@Directive({ selector: '[cvlSecureRoot]', host: { class: 'cvl-secure-root' } })
export class SecureRoot {
  constructor() {
    const { open } = inject(TrustQuestions);
    open.update((count) => count + 1);
    inject(DestroyRef).onDestroy(() => open.update((count) => count - 1));
  }
}
