import { ownEntry, record, z } from '@corvelane/protocol';
import { bridgeCallPacer, BRIDGE_REFUSALS } from '@corvelane/protocol/model/pages/artifacts';
import { type FrameAccess, type FrameEngine, frameMethods } from './frame-methods.ts';
import type { FrameAnswer } from './frame-script.ts';
import { refuse } from './refusals.ts';
import { WatchedPages } from './watched-pages.ts';

export interface BridgeHandle {
  close(): void;
}

const Call = record({
  id: z.number(),
  method: z.string(),
  args: z.array(z.unknown()),
  lost: z.array(z.number()).default([]),
});

/** Stands in for an argument that was no data: no method takes a function. */
const NOT_DATA = (): void => {};

/** Answers the calls of one frame, for as long as its document is shown. */
export function openArtifactBridge(
  access: FrameAccess,
  engine: FrameEngine,
  port: MessagePort,
  pacer = bridgeCallPacer(),
): BridgeHandle {
  const send = (answer: FrameAnswer): void => port.postMessage(answer);
  const watched = new WatchedPages(engine.onEngineEvent, (key, path) => send({ key, path }));
  const methods = frameMethods(access, engine, watched);

  async function answer({ id, method, args, lost }: z.infer<typeof Call>): Promise<void> {
    try {
      if (!pacer.take()) refuse(BRIDGE_REFUSALS.tooManyCalls);
      const run = ownEntry(methods, method) ?? refuse(`There is no “${method}” here.`);
      send({ id, value: await run(...args.map((arg, index) => (lost.includes(index) ? NOT_DATA : arg))) });
    } catch (error) {
      const { name, message } = error instanceof Error ? error : new Error(String(error));
      send({ id, error: { name, message } });
    }
  }
  port.addEventListener('message', ({ data }) => {
    const call = Call.safeParse(data);
    if (call.success) void answer(call.data);
  });
  port.start();

  return {
    close() {
      watched.close();
      port.close();
      void access.state.flush();
    },
  };
}
