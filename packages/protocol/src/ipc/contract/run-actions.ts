// What runs leave for the person to decide. All of it stands in the transcripts and nowhere else.
import { OfferAnswer } from '../../model/threads/offers.ts';
import { DispatchedAction, PendingAction, PendingQuestion } from '../../model/threads/run-actions.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Filled, Nothing, Texts } from './fields.ts';

const item = record({ threadId: z.string(), id: z.string() });
const message = record({ threadId: z.string(), messageId: z.string() });
const pending = z.array(PendingAction);
const questions = z.array(PendingQuestion);
const Actions = record({ pending, dispatched: z.array(DispatchedAction) });
/** The turn that takes the answer on. */
const NextRun = record({ runId: z.string() });

export const runActionMethods = {
  'action.resolve': method(
    record({ threadId: z.string(), approve: Texts.default([]), reject: Texts.default([]) }),
    Actions,
  ),
  'action.list': method(record({ threadId: z.string() }), Actions.extend({ questions })),
  'action.waiting': method(
    Nothing,
    record({
      waiting: z.array(
        record({
          threadId: z.string(),
          agentId: z.string(),
          title: z.string(),
          updatedAt: z.string(),
          pending,
          questions,
        }),
      ),
    }),
  ),
  'action.answer': method(item.extend({ answer: z.string(), allowForChat: z.boolean().optional() }), NextRun),
  'action.dismiss': method(item, NextRun),
  'offer.resolve': method(message.extend({ answer: OfferAnswer }), Nothing),
  /** The page that came of the offer. */
  'offer.created': method(message.extend({ path: Filled }), Nothing),
};
