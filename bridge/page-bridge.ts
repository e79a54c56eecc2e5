import type { Bridge } from '@corvelane/shared/bridge';
import {
  BRIDGE_ROUTES,
  ENGINE_PORT_CHANNEL,
  ENGINE_PORT_MESSAGE,
  type Route,
  type Routes,
} from '@corvelane/shared/channels';

type Hear = (value: unknown, ports: readonly MessagePort[]) => void;

/** The page's end of the channels, which no script of the page itself can reach. */
export interface PageWire {
  ask(channel: string, ...args: unknown[]): Promise<unknown>;
  say(channel: string, ...args: unknown[]): void;
  on(channel: string, hear: Hear): () => void;
  offer(name: string, object: object): void;
  diskPath(file: File): string;
}

/** Gives the page its one way to the shell. Runs in every page of ours before the page's own scripts. */
export function openBridge(wire: PageWire): void {
  wire.on(ENGINE_PORT_CHANNEL, (_, ports) => {
    // Not posted: the page gets these very ports, which send at once, and no transferred ones.
    const message = { data: { type: ENGINE_PORT_MESSAGE }, ports: [...ports], source: window, origin: location.origin };
    window.dispatchEvent(new MessageEvent('message', message));
  });
  const pathForFile: Bridge['pathForFile'] = (file) => wire.diskPath(file);
  wire.offer('corvelane', { ...methodsFor(BRIDGE_ROUTES, wire), pathForFile });
}

function methodsFor<Methods>(routes: Routes<Methods>, wire: PageWire): object {
  const entries = Object.entries<Route | Routes<object>>(routes);
  return Object.fromEntries(
    entries.map(([name, route]) => [name, isRoute(route) ? methodFor(route, wire) : methodsFor(route, wire)]),
  );
}

const isRoute = (route: Route | Routes<object>): route is Route => 'ask' in route || 'say' in route || 'on' in route;

function methodFor(route: Route, wire: PageWire): unknown {
  if ('on' in route) return (hear: (value: unknown) => void) => wire.on(route.on, (value) => hear(value));
  if ('say' in route) return (...args: unknown[]) => wire.say(route.say, ...args);
  const { ask, fields } = route;
  if (!fields) return (...args: unknown[]) => wire.ask(ask, ...args);
  return (...args: unknown[]) => wire.ask(ask, Object.fromEntries(fields.flatMap((field, i) => given(field, args[i]))));
}

const given = (field: string, value: unknown): [string, unknown][] =>
  (value ?? null) === null ? [] : [[field, value]];
