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

const WAITING: readonly CardKind[] = ['change', 'hand-off', 'question', 'offer'];

/** Whether the card stays until the person decides. */
export const waitsForPerson = ({ kind }: TranscriptCard): boolean => WAITING.includes(kind);
