// The account's model gateway: it takes signed-in devices only, and passes what they ask on to a model.
import { Readable } from 'node:stream';
import { plainRoute, type Route } from './route.ts';
import { sessionOf } from './sessions.ts';
import type { Cloud } from './state.ts';

/** Between the device and the gateway alone. */
const OWN_HEADERS = new Set(['cookie', 'host', 'connection', 'content-length', 'accept-encoding']);

/** The address is that of a scripted model server, its "/v1" included. */
export const gatewayRoutes = (cloud: Cloud, models: string): Route[] => [
  plainRoute('* /v1/*', async ({ request, body }, response) => {
    const { headers, method = 'GET', url = '' } = request;
    if (!sessionOf(cloud, headers.cookie)) return { status: 401 };
    const passedOn = Object.entries(headers).filter(([name]) => !OWN_HEADERS.has(name));
    const answer = await fetch(models + url.slice('/v1'.length), {
      method,
      headers: Object.fromEntries(passedOn.map(([name, value]) => [name, String(value)])),
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    response.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? 'application/json' });
    Readable.from(answer.body ?? []).pipe(response);
    return undefined;
  }),
];
