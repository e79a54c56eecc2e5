/** How agents reach a model: through the account, a program signed in to its maker's plan, a key, or not yet. */
export type ConnectChoice = 'corvelane' | 'plan' | 'key' | 'skip';
