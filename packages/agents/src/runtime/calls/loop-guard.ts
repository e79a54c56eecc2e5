// Notices a model that makes the same call with the same result again and again: tells it so, then stops the loop.
import { hash } from 'node:crypto';
import { Mutex, reasonOf } from '@corvelane/storage';
import type { Tool, ToolSet } from 'ai';
import { canonicalJson } from './canonical-json.ts';

const LOOP_NOTICE_AT = 3;
const LOOP_STOP_AT = 5;
/** Stands for a call's own id, so that results which quote it compare as equal. */
const OWN_CALL_ID = '<toolCallId>';

export interface LoopGuard {
  wrap(tools: ToolSet): ToolSet;
  /** True from the moment the loop has to end. */
  stop(): boolean;
}

/** For one attempt of one turn. */
export function createLoopGuard(): LoopGuard {
  // Calls of one step run at once, but count in the order in which the model made them.
  const inCallOrder = new Mutex();
  const streak = new Streak();

  const guarded = (name: string, { execute, ...tool }: Tool): Tool => {
    if (!execute) return tool as Tool;
    return {
      ...tool,
      async execute(input, options) {
        const running = settle(async () => execute(input, options));
        return inCallOrder.run(async () => {
          const outcome = await running;
          const callKey = keyOf(input, (text) => name + text);
          const repeats = streak.count(callKey, resultKey(outcome, options.toolCallId));
          if ('error' in outcome) throw outcome.error;
          const worthTelling = repeats >= LOOP_NOTICE_AT && repeats < LOOP_STOP_AT;
          return worthTelling ? withNotice(outcome.value, noticeFor(repeats)) : outcome.value;
        });
      },
    } as Tool;
  };

  return {
    wrap: (tools) => Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, guarded(name, tool)])),
    stop: () => streak.broken,
  };
}

class Streak {
  broken = false;
  #length = 0;
  #last: { call: string | null; result: string | null } = { call: null, result: null };

  count(call: string | null, result: string | null): number {
    const same = call !== null && result !== null && call === this.#last.call && result === this.#last.result;
    this.#length = same ? this.#length + 1 : 1;
    this.#last = { call, result };
    this.broken ||= this.#length >= LOOP_STOP_AT;
    return this.#length;
  }
}

type Outcome = { value: unknown } | { error: unknown };

async function settle(work: () => Promise<unknown>): Promise<Outcome> {
  try {
    return { value: await work() };
  } catch (error) {
    return { error };
  }
}

function resultKey(outcome: Outcome, toolCallId: string): string | null {
  if ('value' in outcome) return keyOf(outcome.value, (text) => text.replaceAll(toolCallId, OWN_CALL_ID));
  const { error } = outcome;
  return hash('sha256', `thrown:${reasonOf(error)}`);
}

/** Null for what cannot be written as JSON, which never continues a streak. */
function keyOf(value: unknown, edit: (text: string) => string): string | null {
  const text = canonicalJson(value);
  return text === null ? null : hash('sha256', edit(text));
}

const ordinals = new Intl.PluralRules('en', { type: 'ordinal' });
const SUFFIXES: Partial<Record<Intl.LDMLPluralRule, string>> = { one: 'st', two: 'nd', few: 'rd' };

const noticeFor = (repeats: number): string =>
  `Note: this is the ${repeats}${SUFFIXES[ordinals.select(repeats)] ?? 'th'} identical call in a row with the same ` +
  'result. Change the arguments or the approach.';

/** A list has no place for the notice. */
function withNotice(output: unknown, notice: string): unknown {
  if (typeof output === 'string') return `${output}\n\n${notice}`;
  if (typeof output !== 'object' || output === null || Array.isArray(output)) return output;
  const { content } = output as { content?: unknown };
  if (Array.isArray(content)) return { ...output, content: [...content, { type: 'text', text: notice }] };
  return { ...output, loopNote: notice };
}
