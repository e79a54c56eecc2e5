import { computed, inject, InjectionToken, linkedSignal, type Signal } from '@angular/core';
import type { AgentRun, PendingQuestion } from '@corvelane/protocol';
import type { ChatView } from '../../app/engine/chat/chat-view.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import type { ReviewState } from './steps/ledger-steps.ts';
import type { KnownMention } from './composer/mentions.ts';
import { connectorNameOf } from './connector-names.ts';
import { openOffer } from './cards/open-offer.ts';
import { blocksOf, liveBlocksOf, toolCallsIn } from './steps/step-blocks.ts';
import { shownSettingsSection } from './steps/tool-steps.ts';
import { cardsByCall, type TranscriptCard } from './cards/transcript-card.ts';
import { closingRuns } from './transcript/closing-runs.ts';
import {
  type ToolItem,
  transcriptEntries,
  type TranscriptEntry,
  withUnchanged,
} from './transcript/transcript-model.ts';

/** One conversation as its screen shows it, for everything that stands in it. */
export type ChatAround = ReturnType<typeof chatAround>;
export const CHAT = new InjectionToken<ChatAround>('the chat around');

export function chatAround(view: ChatView) {
  const engine = inject(EngineService);
  const ui = inject(UiStateService);
  const toast = inject(ToastService);

  const entries: Signal<readonly TranscriptEntry[]> = linkedSignal<ChatMessages, readonly TranscriptEntry[]>({
    source: view.messages,
    computation: (messages, before) => withUnchanged(transcriptEntries(messages), before?.value ?? []),
  });
  const liveBlocks = computed(() => liveBlocksOf(view.live()));
  const offer = computed(() => openOffer(entries()));

  const storedCalls = computed(() => entries().flatMap(({ parts }) => toolCallsIn(blocksOf(parts))));
  const calls = computed(() => new Set([...storedCalls(), ...toolCallsIn(liveBlocks())]));
  const cards = computed(() =>
    cardsByCall({
      checkpoints: view.checkpoints(),
      actions: view.actions(),
      questions: view.questions(),
      offer: offer(),
    }),
  );
  const changes = computed(() => Map.groupBy(view.checkpoints(), ({ toolCallId }) => toolCallId ?? ''));
  const changesOf = ({ toolCallId }: ToolItem) => (toolCallId ? (changes().get(toolCallId) ?? []) : []);
  const runs = computed(() => closingRuns(entries(), view.runs()));

  function openPage(path: string): void {
    const found = engine.resolveLink(path);
    if (found !== null) void ui.open(found);
    else toast.info(`Nothing named "${path}" in this workspace yet.`);
  }

  return {
    view,
    threadId: view.threadId,
    entries,
    liveBlocks,
    offer,
    agent: computed(() => engine.avatarFor(view.agentId())),

    /** What stands under the step: what it waits for, what came of it, where it points. */
    cardsOf: (tool: ToolItem): TranscriptCard[] => {
      const section = shownSettingsSection(tool);
      const pointed = section ? [{ kind: 'settings' as const, id: section, section }] : [];
      return [...((tool.toolCallId && cards().get(tool.toolCallId)) || []), ...pointed];
    },
    /** Questions whose step is not shown. */
    looseQuestions: computed((): PendingQuestion[] =>
      view.questions().filter(({ toolCallId }) => !calls().has(toolCallId)),
    ),
    /** What waits for a decision, in the order in which the conversation comes to it. */
    reviewTargets: computed(() =>
      Array.from(calls()).flatMap((callId) =>
        (cards().get(callId) ?? []).flatMap(({ kind, id }) =>
          kind === 'change' || kind === 'hand-off' || kind === 'question' ? [id] : [],
        ),
      ),
    ),
    reviewOf: (tool: ToolItem): ReviewState | null => {
      const made = changesOf(tool).map(({ status }) => status);
      if (made.includes('pending')) return 'pending';
      if (made.length) return made.includes('applied') ? 'applied' : 'rejected';
      const waits =
        tool.toolCallId &&
        cards()
          .get(tool.toolCallId)
          ?.some(({ kind }) => kind !== 'handed-off');
      return waits ? 'pending' : null;
    },
    reviewPath: (tool: ToolItem): string => changesOf(tool)[0]?.pagePath ?? '',
    connectorNameOf: (slug: string): string | undefined => connectorNameOf(engine, slug),

    /** The ended run that closes with this entry. */
    runClosedBy: ({ id }: TranscriptEntry): AgentRun | undefined => runs().get(id),
    /** Threads that were handed work from here and have reported back. */
    reported: computed(
      (): ReadonlySet<string> =>
        new Set(entries().flatMap((entry) => (entry.relayed === 'report' ? [entry.relayedOf ?? ''] : []))),
    ),

    openPage,
    openMention: ({ kind, target }: KnownMention): void => {
      if (kind === 'page') openPage(target);
      else if (kind === 'agent') void ui.openAgent(target);
      else if (engine.skills().some(({ key }) => key === target)) void ui.openSkill(target);
    },
    openThread: ({ threadId, agentId }: { threadId: string; agentId: string }): void =>
      void ui.openThreadChat(threadId, agentId),
  };
}

type ChatMessages = ReturnType<ChatView['messages']>;
