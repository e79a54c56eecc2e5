// What the parameters and answers of many methods have in common.
import { z, record } from '../../util/schema.ts';
import { ConversationStamp } from '../shared-fields.ts';

export { Bytes } from '../shared-fields.ts';

/** No parameters, or nothing to tell. */
export const Nothing = record({});

export const Filled = z.string().min(1);
export const Count = z.int().min(0);
export const Texts = z.array(z.string());
export const TextMap = z.record(z.string(), z.string());

export const byId = record({ id: z.string() });

/** The agent run that a write belongs to. */
export const runStamp = { runId: z.string().optional(), ...ConversationStamp };

/** On every write that can wait for review: whether it is only proposed, which leaves the disk alone. */
export const proposal = { propose: z.boolean().default(false), ...runStamp };

/** The text that the writer read; the write is refused once the file holds another. */
export const basedOn = z.string().optional();

/** The change that a write recorded, or the empty text where it recorded none. */
export const recorded = { checkpointId: z.string() };
