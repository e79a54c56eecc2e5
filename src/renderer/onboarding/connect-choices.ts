import { InjectionToken, type Type } from '@angular/core';

/** How agents reach a model: through the account, a program signed in to its maker's plan, a key, or not yet. */
export type ConnectChoice = 'corvelane' | 'plan' | 'key' | 'skip';

/** Installs agent programs of other makers and signs in to them. While there is none, no plan is offered. */
export const PLAN_AGENTS = new InjectionToken<Type<unknown> | null>('plan agents', { factory: () => null });
