import { Component, computed, inject, input } from '@angular/core';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { AgentAvatarComponent } from '../../../ui/agents/agent-avatar.ts';
import { agentTint } from '../../../ui/agents/agent-identity.ts';
import { ATTACHMENT } from '../../../ui/agents/attachment.ts';
import { modelLabel } from '../../../ui/format/model-labels.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { CardFrame } from '../cards/card-frame.ts';
import { CHAT } from '../chat-around.ts';
import { ReplyFooterComponent } from './reply-footer.ts';
import { ReplyText } from './reply-text.ts';
import { runWord } from './run-figures.ts';
import { answeredQuestion } from '../steps/answered-question.ts';
import { blocksOf, type TranscriptBlock } from '../steps/step-blocks.ts';
import { StepLedgerComponent } from '../steps/step-ledger.ts';
import { textsOf, type TranscriptEntry } from './transcript-model.ts';

/** What an agent said and did, on a thread that begins at its face. */
@Component({
  selector: 'cvl-reply',
  imports: [AgentAvatarComponent, ATTACHMENT, Icon, CardFrame, ReplyFooterComponent, ReplyText, StepLedgerComponent],
  host: { class: 'cvl-reply', '[style.--agent]': 'color()' },
  template: `
    <cvl-agent-avatar [agent]="chat.agent()" />
    @for (block of blocks(); track $index) {
      @if (block.kind === 'ledger') {
        @if (block.others.length) {
          <cvl-step-ledger [steps]="block.others" [live]="!entry()" />
        }
        @for (answered of block.answered; track $index) {
          <p class="cvl-answered">{{ answered.question }} <b>{{ answered.answer }}</b></p>
        }
        @for (card of cardsOf(block); track card.kind + card.id) {
          <cvl-card-frame [card]="card" />
        }
      } @else if (block.part.kind === 'text') {
        <div [cvlReplyText]="block.part.text"></div>
      } @else {
        <div cvlAttachmentCard size="sm">
          <div cvlAttachmentMedia><cvl-icon name="lucideFile" size="14" /></div>
          <div cvlAttachmentContent>
            <span cvlAttachmentTitle>{{ block.part.name }}</span>
            @if (block.part.mediaType) {
              <span cvlAttachmentDescription>{{ block.part.mediaType }}</span>
            }
          </div>
        </div>
      }
    }
    @if (liveModel(); as model) {
      <p class="cvl-meta">{{ model }}</p>
    }
    @if (footer(); as footer) {
      <cvl-reply-footer
        [run]="footer.run"
        [word]="footer.word"
        [modelLabel]="footer.model"
        [modelWantedLabel]="footer.wanted"
        [at]="entry()?.at"
        [copyText]="copyText()"
        (openPage)="chat.openPage($event)"
      />
    }
  `,
})
export class Reply {
  /** Nothing for the reply that streams in now. */
  readonly entry = input<TranscriptEntry | null>(null);

  protected readonly chat = inject(CHAT);
  readonly #engine = inject(EngineService);
  protected readonly color = computed(() => {
    const { color, id } = this.chat.agent();
    return color || agentTint(id);
  });
  protected readonly blocks = computed(() => {
    const entry = this.entry();
    const blocks = entry ? blocksOf(entry.parts) : this.chat.liveBlocks();
    return blocks.map((block) => {
      if (block.kind === 'prose') return block;
      const others = block.steps.filter((step) => !answeredQuestion(step));
      return { ...block, others, answered: block.steps.flatMap((step) => answeredQuestion(step) ?? []) };
    });
  });
  /** Who writes the text that streams in now; the footer tells it once the reply is there. */
  protected readonly liveModel = computed(() => {
    const writes = !this.entry() && this.blocks().at(-1)?.kind === 'prose';
    return writes ? modelLabel(this.chat.view.run()?.modelRef ?? '', this.#engine.modelCatalog()) : '';
  });
  protected readonly footer = computed(() => {
    const entry = this.entry();
    const run = entry && this.chat.runClosedBy(entry);
    if (!run) return null;
    const catalogs = this.#engine.modelCatalog();
    const { checkpoints, questions } = this.chat.view;
    const calls = new Set(entry.parts.flatMap((part) => (part.kind === 'tool' ? part.toolCallId : [])));
    const change = checkpoints().some(({ runId, status }) => runId === run.id && status === 'pending');
    const question = questions().some(({ toolCallId }) => calls.has(toolCallId));
    const silent = entry.parts.every(
      (part) => part.kind === 'reasoning' || (part.kind === 'tool' && part.state === 'error'),
    );
    return {
      run,
      word: runWord(run, { change, question, silent }),
      model: modelLabel(entry.modelRef ?? run.modelRef ?? '', catalogs),
      wanted: modelLabel(run.modelWanted ?? '', catalogs),
    };
  });
  protected readonly copyText = computed(() => {
    const entry = this.entry();
    return entry ? textsOf(entry).join('\n\n') : '';
  });

  protected cardsOf(block: TranscriptBlock) {
    return block.kind === 'ledger'
      ? block.steps.flatMap((step) => (step.kind === 'tool' ? this.chat.cardsOf(step.tool) : []))
      : [];
  }
}
