import type { AttentionItem } from '@corvelane/protocol';
import type { EngineService } from '../../app/engine/engine-service.ts';
import { attentionArrivedSentence } from '../../app/sync/attention.ts';
import type { Toast, ToastService } from '../../ui/overlays/toast.ts';

/** A folder that is being connected finds one item after the other. */
const QUIET_MS = 1000;

/** Tells of new items that need attention in one toast, which counts on for as long as it is there. Answers how to stop. */
export function tellOfAttention(
  { onAttentionArrived, cloudAttention }: Pick<EngineService, 'onAttentionArrived' | 'cloudAttention'>,
  toast: Pick<ToastService, 'show' | 'dismiss' | 'toasts'>,
  review: () => void,
): () => void {
  let told: { items: readonly AttentionItem[]; by: Toast } | undefined;
  let arrived: readonly AttentionItem[] = [];
  let scheduled: ReturnType<typeof setTimeout> | undefined;

  function tell(): void {
    const before = told && toast.toasts().includes(told.by) ? told : undefined;
    const waiting = new Set(cloudAttention().map(({ id }) => id));
    const items = [...(before?.items ?? []), ...arrived].filter(({ id }) => waiting.has(id));
    arrived = [];
    if (before) toast.dismiss(before.by);
    if (items.length === 0) return;
    told = { items, by: toast.show('info', attentionArrivedSentence(items), { label: 'Review', run: review }) };
  }

  const stop = onAttentionArrived((items) => {
    arrived = [...arrived, ...items];
    clearTimeout(scheduled);
    scheduled = setTimeout(tell, QUIET_MS);
  });
  return () => {
    stop();
    clearTimeout(scheduled);
  };
}
