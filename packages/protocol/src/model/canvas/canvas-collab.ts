// What the editors of one canvas tell each other while it is open.
import { record, z } from '../../util/schema.ts';
import { CanvasFileElement } from './canvas.ts';

const message = <Subtype extends string, Shape extends z.ZodRawShape>(subtype: Subtype, payload: Shape) =>
  record({ subtype: z.literal(subtype), payload: record(payload) });

const elements = { elements: z.array(CanvasFileElement) };
const sender = { clientId: z.string(), username: z.string() };

/** "INIT" and "UPDATE" change the scene, the others only say who is there and where. */
export const CanvasCollabMessage = z.discriminatedUnion('subtype', [
  message('INIT', elements),
  message('UPDATE', elements),
  message('MOUSE_LOCATION', {
    ...sender,
    pointer: record({ x: z.number(), y: z.number(), tool: z.enum(['pointer', 'laser']) }),
    button: z.enum(['down', 'up']),
    selectedElementIds: z.record(z.string(), z.boolean()),
  }),
  message('IDLE_STATUS', { ...sender, userState: z.enum(['active', 'away', 'idle']) }),
  message('USER_VISIBLE_SCENE_BOUNDS', {
    ...sender,
    sceneBounds: z.tuple([z.number(), z.number(), z.number(), z.number()]),
    forClientId: z.string(),
  }),
  message('USER_FOLLOW', {
    ...sender,
    userToFollow: record({ socketId: z.string(), username: z.string() }),
    action: z.enum(['FOLLOW', 'UNFOLLOW']),
  }),
]);
export type CanvasCollabMessage = z.infer<typeof CanvasCollabMessage>;
