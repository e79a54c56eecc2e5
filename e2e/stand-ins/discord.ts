// Discord with one server, "Lantern makers", as its bots see it.
import { playService, type WebRequest, type WebService } from './web-service.ts';

interface Message {
  id: string;
  timestamp: string;
  author: { username: string; global_name?: string };
  content: string;
  embeds?: { title?: string; description?: string }[];
  message_reference?: { message_id: string };
}

export interface StandInDiscord extends WebService {
  /** Of the bot that it knows. */
  token: string;
  /** How many requests it still turns away as too many, and for how many seconds. */
  busy: { times: number; seconds: number };
  readonly messages: Message[];
  readonly asked: WebRequest[];
}

/**
 * Not in the order of their positions: wicks (2) stands before general (1), so whoever shows them
 * in order must sort.
 */
const CHANNELS = [
  { id: '21', name: 'Making', type: 4, position: 0 },
  { id: '23', name: 'wicks', type: 0, position: 2, parent_id: '21', topic: 'Cotton and others' },
  { id: '22', name: 'general', type: 0, position: 1, parent_id: null, topic: null },
];

export async function startDiscord(): Promise<StandInDiscord> {
  const asked: WebRequest[] = [];
  const messages: Message[] = [
    { id: '31', timestamp: '2026-05-01T08:00:00Z', author: { username: 'ada' }, content: 'Which wick for oil?' },
    {
      id: '32',
      timestamp: '2026-05-01T08:05:00Z',
      author: { username: 'helper', global_name: 'Helper' },
      content: '',
      embeds: [{ title: 'Wicks', description: 'Flat cotton.' }],
      message_reference: { message_id: '31' },
    },
  ];
  // The handler reads token and busy from this object at each request, so a test can change them
  // while the service runs.
  const state = { token: 'MTA.known-token.x', busy: { times: 0, seconds: 0 } };

  const service = await playService('https://discord.com', (request) => {
    // Noted before any check, so requests that are turned away show up in asked as well.
    asked.push(request);
    if (request.headers.authorization !== `Bot ${state.token}`)
      return { status: 401, body: { message: '401: Unauthorized', code: 0 } };
    // With times at 2, the next two requests get 429 and the third passes. A wrong token is turned
    // away earlier and uses up none of them. The count goes on below zero, so set it afresh
    // instead of adding to it.
    if (state.busy.times-- > 0)
      return { status: 429, body: { message: 'You are being rate limited.', retry_after: state.busy.seconds } };
    // The path comes without an origin, which URL needs. Parsing parts the query from the path, so
    // the cases below match whatever the query says.
    const { pathname, searchParams } = new URL(request.path, 'https://discord.com');
    switch (`${request.method} ${pathname.replace('/api/v10', '')}`) {
      case 'GET /users/@me':
        return { body: { id: '1', username: 'lamp-bot' } };
      case 'GET /users/@me/guilds':
        return { body: [{ id: '11', name: 'Lantern makers', icon: null }] };
      case 'GET /guilds/11/channels':
        return { body: CHANNELS };
      case 'GET /guilds/11/threads/active':
        return { body: { threads: [{ id: '24', name: 'Oil', type: 11, parent_id: '22' }], members: [] } };
      case 'GET /channels/22/messages':
        // Newest first, from a copy, since the array itself stays oldest first. A limit of 1 gives
        // just the last message; without a limit, Number(null) is 0 and the list is empty.
        return { body: messages.toReversed().slice(0, Number(searchParams.get('limit'))) };
      case 'POST /channels/22/messages': {
        const { content } = request.body as { content: string };
        // Two messages are there at the start, so the first one sent gets 33 and the next 34. This
        // has to be worked out before the push.
        const id = String(31 + messages.length);
        const sent = { id, timestamp: '2026-05-01T09:00:00Z', author: { username: 'lamp-bot' }, content };
        messages.push(sent);
        return { body: sent };
      }
      case 'POST /channels/22/messages/31/threads':
        return { status: 201, body: { id: '25', ...(request.body as object) } };
      // The pathname keeps its percent-encoding, so the emoji must be written encoded here to
      // match.
      case 'PUT /channels/22/messages/31/reactions/%F0%9F%8F%AE/@me':
        return { status: 204, body: undefined };
      default:
        // Also meets known channels without a case of their own: wicks is listed, but reading its
        // messages ends here.
        return { status: 403, body: { message: 'Missing Access', code: 50_001 } };
    }
  });
  // Writes into state and returns that same object. A fresh copy would cut the handler off from a
  // token or busy set later.
  return Object.assign(state, service, { messages, asked });
}
