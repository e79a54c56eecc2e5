import type { EngineContract, EngineMethod, ParamsOf, ResultOf } from '@corvelane/protocol';
import type { Page } from 'playwright-core';

declare const corvelane: { requestEnginePort(): void };

/** Asks the engine of a running application, as its window does. */
export async function askEngine<Method extends EngineMethod>(
  page: Page,
  method: Method,
  params: ParamsOf<EngineContract, Method>,
): Promise<ResultOf<EngineContract, Method>> {
  const answer = await page.evaluate(
    async ([name, given]) => {
      const port = await new Promise<MessagePort>((resolve) => {
        addEventListener('message', ({ ports }) => ports[0] && resolve(ports[0]), { once: true });
        corvelane.requestEnginePort();
      });
      const answered = new Promise<{ result: unknown; error?: { message: string } }>((resolve) => {
        port.addEventListener('message', ({ data }) => data.id === 1 && resolve(data));
      });
      port.start();
      port.postMessage({ rpc: 'req', id: 1, method: name, params: given });
      return answered.finally(() => port.close());
    },
    [method, params] as const,
  );
  if (answer.error) throw new Error(answer.error.message);
  return answer.result as ResultOf<EngineContract, Method>;
}
