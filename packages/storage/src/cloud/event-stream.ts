import { once } from 'node:events';
import { type IncomingMessage, request as plain } from 'node:http';
import { request as encrypted } from 'node:https';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import {
  type CloudCredential,
  CloudRefused,
  credentialHeaders,
  SessionRefused,
} from '@corvelane/protocol/model/cloud/cloud-requests';
import { createParser, type EventSourceMessage } from 'eventsource-parser';

/**
 * Follows a stream of events for as long as it lasts, however long it is silent; `fetch` would end it after five minutes.
 * `opened` is told once the cloud has accepted the request.
 */
export async function cloudEvents(
  credential: CloudCredential,
  path: string,
  signal: AbortSignal,
  { opened, heard }: { opened?: () => void; heard: (event: EventSourceMessage) => void },
): Promise<void> {
  const address = new URL(credential.api + path);
  const headers = { ...credentialHeaders(credential), accept: 'text/event-stream' };
  const asking = (address.protocol === 'https:' ? encrypted : plain)(address, { headers, signal });
  try {
    asking.end();
    const [answer] = (await once(asking, 'response')) as [IncomingMessage];
    const { statusCode = 0 } = answer;
    if (statusCode === 401) throw new SessionRefused();
    if (statusCode < 200 || statusCode > 299) throw new CloudRefused(statusCode, null, null);
    opened?.();
    const parser = createParser({ onEvent: heard });
    for await (const text of answer.setEncoding('utf8')) parser.feed(String(text));
  } catch (error) {
    // In the form in which every other request says that the cloud is out of reach.
    throw errorCode(error) !== undefined && !signal.aborted ? new TypeError('fetch failed', { cause: error }) : error;
  } finally {
    asking.destroy();
  }
}
