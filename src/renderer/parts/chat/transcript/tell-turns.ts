import { effect, inject, untracked } from '@angular/core';
import { pageBasename } from '@corvelane/protocol';
import { inBackground } from '../../../app/engine/connection/reads.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { renderMarkdown } from '../../../app/markdown/render-markdown.ts';
import { SettingsService } from '../../../app/settings/settings-service.ts';
import { Announcer } from '../../../ui/behaviour/announcer.ts';
import { runRemedy } from '../cards/run-remedies.ts';
import type { ChatAround } from '../chat-around.ts';
import { questionText } from '../connector-names.ts';
import { textsOf } from './transcript-model.ts';
import { turnSentence } from './turn-sentence.ts';

/** Says what each turn of the conversation came to, once it is over, to people who do not see it. */
export function tellTurns(chat: ChatAround): void {
  const engine = inject(EngineService);
  const settings = inject(SettingsService);
  const announcer = inject(Announcer);
  const { view } = chat;

  function say(): void {
    const run = view.run();
    const entry = chat.entries().at(-1);
    const configured = settings.providerConfigured();
    const changes = view.checkpoints().filter(({ status }) => status === 'pending');
    announcer.say(
      turnSentence({
        agent: chat.agent().name,
        reply: entry?.role === 'assistant' ? plainOf(textsOf(entry).at(-1) ?? '') : '',
        trouble: runRemedy({ run, sendError: view.sendError(), sendErrorCode: view.sendErrorCode(), configured })?.text,
        questions: view.questions().map((question) => questionText(engine, question)),
        proposals: [
          ...changes.map(({ pagePath }) => pageBasename(pagePath)),
          ...view.actions().pending.map(({ action }) => action.title),
        ],
      }),
    );
  }
  /** A turn that began here is over when all of it has been read; others end before that. */
  async function tell(threadId: string, isRead: boolean): Promise<void> {
    if (!isRead) await engine.loadConversation(threadId);
    if (view.threadId() === threadId && !view.busy()) say();
  }

  let before = { threadId: '', busy: false, sending: false };
  effect(() => {
    const threadId = view.threadId();
    const now = { threadId, busy: view.busy(), sending: engine.store.of(threadId).sending() };
    const { busy, sending } = before;
    const hasEnded = before.threadId === threadId && busy && !now.busy;
    before = now;
    if (hasEnded) untracked(() => inBackground('Telling what a turn came to', tell(threadId, sending)));
  });
}

function plainOf(markdown: string): string {
  const template = document.createElement('template');
  template.innerHTML = renderMarkdown(markdown); // cleaned by the rules for prose
  return template.content.textContent;
}
