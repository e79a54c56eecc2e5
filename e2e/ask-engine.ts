/*
 * Lets a test call the engine over a port of its own, beside the window's. `portIn` asks the
 * bridge for a port inside the page and hands back a handle to it. `askEngine` sends one request
 * through that handle, waits for the answer with the same id, gives the port up and throws if the
 * answer is an error.
 */
import type { EngineContract, EngineMethod, ParamsOf, ResultOf } from '@corvelane/protocol';
import type { JSHandle, Page } from 'playwright-core';

declare const corvelane: { requestEnginePort(): void; onEngineUnavailable(hear: () => void): () => void };

/** One more port from a window to its engine. Whoever asked first gets the first, the window itself included. */
export const portIn = (page: Page): Promise<JSHandle<MessagePort>> =>
  page.evaluateHandle(
    () =>
      new Promise<MessagePort>((resolve, reject) => {
        const take = (event: MessageEvent): void => {
          if (event.data?.type !== 'corvelane:engine-port') return;
          // Keeps the message from listeners added to the window after this one, which might
          // otherwise take the port as theirs.
          event.stopImmediatePropagation();
          end();
          resolve(event.ports[0]!);
        };
        const stop = corvelane.onEngineUnavailable(() => {
          end();
          reject(new Error('The engine is away.'));
        });
        const end = (): void => {
          removeEventListener('message', take);
          stop();
        };
        // Both listeners are in place before the request, so neither answer can be missed.
        addEventListener('message', take);
        corvelane.requestEnginePort();
      }),
  );

/** Asks the engine of a running application, as its window does. */
export async function askEngine<Method extends EngineMethod>(
  page: Page,
  method: Method,
  params: ParamsOf<EngineContract, Method>,
): Promise<ResultOf<EngineContract, Method>> {
  const port = await portIn(page);
  const answer = await port.evaluate(
    async (asked, [name, given]) => {
      const answered = new Promise<{ result?: unknown; error?: { message: string } }>((resolve) => {
        asked.addEventListener('message', ({ data }) => {
          if (data === null) resolve({ error: { message: 'The engine went away.' } });
          else if (data.id === 1) resolve(data);
        });
      });
      // With `addEventListener` a port holds its messages back until it is started.
      asked.start();
      asked.postMessage({ rpc: 'req', id: 1, method: name, params: given });
      return answered.finally(() => {
        // The null has to go before `close`, after which the port sends nothing.
        asked.postMessage(null);
        asked.close();
      });
    },
    [method, params] as const,
  );
  if (answer.error) throw new Error(answer.error.message);
  return answer.result as ResultOf<EngineContract, Method>;
}
