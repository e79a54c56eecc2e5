// What the participants of a live document publish about themselves.
import { strictRecord, Uuid, z } from '../../util/schema.ts';

export const YjsId = strictRecord({ client: z.int(), clock: z.int() });
export type YjsId = z.infer<typeof YjsId>;

export const RelativePosition = strictRecord({
  type: YjsId.nullish(),
  tname: z.string().nullish(),
  item: YjsId.nullish(),
  assoc: z.int().nullish(),
});
export type RelativePosition = z.infer<typeof RelativePosition>;

export const HexColour = z.string().regex(/^#(?:[0-9a-f]{6}|[0-9a-f]{8})$/i, 'must be a hexadecimal colour');
export type HexColour = z.infer<typeof HexColour>;

export const PresenceState = strictRecord({
  /** The lighter colour is that of the selection. */
  user: strictRecord({ id: Uuid.optional(), name: z.string(), color: HexColour, colorLight: HexColour }),
  cursor: strictRecord({ anchor: RelativePosition, head: RelativePosition }).nullish(),
});
export type PresenceState = z.infer<typeof PresenceState>;

/** Participants of a canvas publish theirs over the canvas channel instead. */
export const CanvasPresenceState = strictRecord({});
export type CanvasPresenceState = z.infer<typeof CanvasPresenceState>;
