/*
 * Supplies the host function behind the `fetch` that plugin code calls. The prelude sends an
 * address and either null or an init whose missing fields are null; `fetchInit` checks that init
 * and leaves the nulls out. The request then goes to the neighbours' fetch, together with a
 * callback that has the broker judge addresses for this plugin.
 */
import type { HostFunctions } from '../host-functions.ts';
import type { Json } from '../marshal.ts';
import { isRecord, text, wrongType } from './arguments.ts';
import type { BridgeContext } from './context.ts';
import type { PluginFetchInit } from './neighbours.ts';

export const networkFunctions = ({ pluginId, neighbours }: BridgeContext): HostFunctions => ({
  async fetch([first, second]) {
    const address = text(first, 'url');
    const init = fetchInit(second);
    const reach = (url: string) => neighbours.broker.networkReach({ pluginId, url });
    const { ok, status, bodyText } = await neighbours.fetch(address, init, reach);
    // Named one by one, so that nothing else the neighbour returns crosses to the plugin.
    return { ok, status, bodyText };
  },
});

function fetchInit(value: Json | undefined): PluginFetchInit {
  if (value === undefined || value === null) return {};
  if (!isRecord(value)) throw wrongType('fetch init must be an object');
  // Absent and null fields end up alike and are omitted, while an empty string counts as given: a
  // body of "" is sent on as "".
  const { method = null, headers = null, body = null } = value;
  const init: PluginFetchInit = {};
  if (method !== null) init.method = ofText(method, 'method must be a string');
  if (body !== null) init.body = ofText(body, 'body must be a string');
  if (headers !== null) {
    if (!isRecord(headers)) throw wrongType('fetch init.headers must be an object');
    init.headers = Object.fromEntries(
      Object.entries(headers).map(([name, header]) => [name, ofText(header, 'headers values must be strings')]),
    );
  }
  return init;
}

function ofText(value: Json, rule: string): string {
  if (typeof value !== 'string') throw wrongType(`fetch init.${rule}`);
  return value;
}
