import type { EngineHandlers } from '@corvelane/protocol';

/** Answers to these methods whose code is loaded when the first of them is asked for: a start has no time for it. */
export function answeredLater<Name extends keyof EngineHandlers>(
  methods: Readonly<Record<Name, unknown>>,
  load: () => Promise<Pick<EngineHandlers, Name>>,
): Pick<EngineHandlers, Name> {
  const names = Object.keys(methods) as Name[];
  const answered = names.map((name) => [
    name,
    async (params: never) => ((await load())[name] as (given: never) => unknown)(params),
  ]);
  return Object.fromEntries(answered) as Pick<EngineHandlers, Name>;
}
