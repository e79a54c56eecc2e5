// Live collaboration on a canvas between a window and the engine, which passes it on to the relay unread.
import { isObject } from '../util/objects.ts';
import { record, z } from '../util/schema.ts';

/** The same message as it travels between the engine and the relay, as JSON text. */
export const CanvasRelayMessage = record({ subtype: z.string(), payload: z.unknown() });
export type CanvasRelayMessage = z.infer<typeof CanvasRelayMessage>;

export const CanvasChannelMessage = record({
  channel: z.literal('canvas'),
  /** Chosen by the window that opened the channel. */
  id: z.string(),
  ...CanvasRelayMessage.shape,
});
export type CanvasChannelMessage = z.infer<typeof CanvasChannelMessage>;

// Every message of a port is asked, and a schema takes longer to say no than a request to be answered.
export const isCanvasChannelMessage = (message: unknown): message is CanvasChannelMessage =>
  isObject(message) && message.channel === 'canvas' && CanvasChannelMessage.safeParse(message).success;
