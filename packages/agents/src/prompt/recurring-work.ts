// What opens a run of recurring work, which no person starts.
import type { FiredEvent, Persona } from '@corvelane/protocol';
import { memoryEnabled } from '../tools/reach/access.ts';
import { eventFraming } from './events.ts';

/**
 * Shared by both forms of the prompt, as step 2 or as a line of its own.
 */
const NEXT_PIECE =
  'Review your spaces and do the most useful next piece of your job, as your instructions describe it.';

/**
 * Without events the run counts as scheduled.
 */
export function routineRunPrompt(persona: Pick<Persona, 'memory'>, fired: readonly FiredEvent[] = []): string {
  const opening = fired.length > 0 ? eventFraming(fired, 'routine') : 'This is your scheduled routine.';
  // An agent without memory gets no numbered steps, since the first and the last would name memory
  // tools.
  const steps = memoryEnabled(persona)
    ? [
        '1. Read your memory (read_memory) to recall where you left off.',
        `2. ${NEXT_PIECE}`,
        '3. Keep one memory (write_memory) if this run taught you something a later run needs. ' +
          'Nothing worth keeping is a fine outcome.',
      ]
    : [NEXT_PIECE, 'If nothing needs doing, say so.'];
  return [opening, ...steps].join('\n');
}

/**
 * Gives an empty string on a first run. The time is put in just as it is passed, so the caller
 * words it, for instance as 'yesterday', and the old answer comes last, after a blank line.
 */
export function previousRunBlock(previous: { at: string; text: string } | undefined): string {
  if (!previous) return '';
  return `Your previous run of this started ${previous.at} and ended with the answer below. The person has read it, so
report only what is new or has changed since, and say so in one line when
nothing has. Use \`previous_runs\` to read older runs or search them.

${previous.text}`;
}
