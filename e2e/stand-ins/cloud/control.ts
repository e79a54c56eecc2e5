// The same controls that tests have in their own process, for those who run the stand-in beside them.
import { record, strictRecord, z } from '@corvelane/protocol/util/schema';
import type { Browser } from './browser.ts';
import { plainRoute, type Reply, type Route } from './route.ts';
import type { Asked } from './server.ts';
import type { Cloud } from './state.ts';
import type { Trouble, Troubles } from './trouble.ts';

const Visit = strictRecord({ address: z.url() });
/**
 * Loose, so that the fields beside the route survive the parse; the handler passes them on as the
 * trouble itself.
 */
const NewTrouble = z.looseObject({ route: z.string() });
const Change = record({
  person: z.enum(['agrees', 'refuses', 'waits', 'closes']),
  account: z.string(),
  habits: z.record(z.string(), z.union([z.number(), z.boolean()])),
  /** Milliseconds by which the cloud's time jumps ahead. */
  advance: z.number().min(0),
}).partial();

const json = (answer: unknown): Reply => ({
  status: 200,
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(answer),
});

interface Controlled {
  cloud: Cloud;
  browser: Browser;
  troubles: Troubles;
  log: readonly Asked[];
}

export const controlRoutes = ({ cloud, browser, troubles, log }: Controlled): Route[] => [
  plainRoute('GET /control/log', () => json(log)),
  plainRoute('POST /control/visit', async ({ body }) => json(await browser.visit(Visit.parse(body).address))),
  plainRoute('POST /control/trouble', ({ body }) => {
    const { route, ...trouble } = NewTrouble.parse(body);
    troubles.add(route, trouble as Trouble);
    return json({});
  }),
  plainRoute('DELETE /control/trouble', () => {
    troubles.clear();
    return json({});
  }),
  plainRoute('PATCH /control', ({ body }) => {
    const { habits, advance, ...person } = Change.parse(body);
    // What is left after habits and advance is the browser's part: person and account. Fields that
    // were not sent are not in it, so {"person": "refuses"} leaves the account alone.
    Object.assign(browser, person);
    // Changes the shared object in place, so open streams and later requests see the new values.
    // Without habits in the body this does nothing.
    Object.assign(cloud.habits, habits);
    cloud.clock.advance(advance ?? 0);
    return json({});
  }),
];
