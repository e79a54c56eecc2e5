import { startChild, type Child } from '@corvelane/desktop/ports/child';

/** It serves nothing until it gets its first message. */
export const startEngine = (script: string): Child => startChild(script, 'corvelane-engine');
