import type { Account, StandInCloud } from './cloud.ts';

// oxlint-disable-next-line typescript/no-explicit-any -- tests say what they expect of it
type Answer = { status: number; body: any };

/** Asks as a device would, as Mara unless told otherwise: `ask('POST /api/workspaces', { … })`. */
export type Ask = (route: string, body?: object, who?: Pick<Account, 'cookie'>) => Promise<Answer>;

export const askOf =
  ({ address, mara }: StandInCloud): Ask =>
  async (route, body, { cookie } = mara) => {
    const [method = '', path = ''] = route.split(' ');
    const headers = { cookie, ...(body && { 'content-type': 'application/json' }) };
    const response = await fetch(address + path, { method, headers, body: body && JSON.stringify(body) });
    const text = await response.text();
    return { status: response.status, body: text ? JSON.parse(text) : undefined };
  };
