import type {
  Checkpoint,
  DispatchedAction,
  PendingAction,
  PendingQuestion,
  SettingsSectionId,
} from '@corvelane/protocol';
import type { OpenOffer } from './open-offer.ts';

/** What a reply puts before the person, below the steps that raised it. */
export type TranscriptCard =
  | { kind: 'change'; id: string; checkpoint: Checkpoint }
  | { kind: 'hand-off'; id: string; item: PendingAction }
  | { kind: 'handed-off'; id: string; entry: DispatchedAction }
  | { kind: 'question'; id: string; question: PendingQuestion }
  | { kind: 'settings'; id: string; section: SettingsSectionId }
  | { kind: 'offer'; id: string; offer: OpenOffer };

export type CardKind = TranscriptCard['kind'];
export type CardOf<Kind extends CardKind> = Extract<TranscriptCard, { kind: Kind }>;

/** Whether the card stays until the person decides. */
export const waitsForPerson = ({ kind }: TranscriptCard): boolean => kind !== 'handed-off' && kind !== 'settings';

interface OpenMatters {
  checkpoints: readonly Checkpoint[];
  actions: { pending: readonly PendingAction[]; dispatched: readonly DispatchedAction[] };
  questions: readonly PendingQuestion[];
  offer: OpenOffer | null;
}

/** The cards of a conversation by the tool call under whose step they stand, each step's in the order of this list. */
export function cardsByCall({ checkpoints, actions, questions, offer }: OpenMatters): Map<string, TranscriptCard[]> {
  const placed: [callId: string | undefined, card: TranscriptCard][] = [
    ...checkpoints
      .filter(({ status }) => status === 'pending')
      .map((checkpoint) => placedCard(checkpoint.toolCallId, { kind: 'change', id: checkpoint.id, checkpoint })),
    ...actions.pending.map((item) => placedCard(item.id, { kind: 'hand-off', id: item.id, item })),
    ...actions.dispatched.map((entry) => placedCard(entry.id, { kind: 'handed-off', id: entry.id, entry })),
    ...questions.map((question) => placedCard(question.toolCallId, { kind: 'question', id: question.id, question })),
    ...(offer ? [placedCard(offer.toolCallId, { kind: 'offer', id: offer.messageId, offer })] : []),
  ];
  const cards = new Map<string, TranscriptCard[]>();
  for (const [callId, card] of placed) if (callId) cards.set(callId, [...(cards.get(callId) ?? []), card]);
  return cards;
}

const placedCard = (callId: string | undefined, card: TranscriptCard): [string | undefined, TranscriptCard] => [
  callId,
  card,
];
