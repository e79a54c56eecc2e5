// "Definition of done.md": a list that people edit by hand and agents tick. What is no item is kept as it stands.
import type { DoneBy, DoneEvidence, DoneItem } from '@corvelane/protocol';
import { linkedPaths, linkTo } from './links.ts';

export interface ChecklistItem extends DoneItem {
  /** Other lines under the item. */
  trailing: string[];
}

export interface Checklist {
  /** The lines before the first item. */
  preamble: string[];
  items: ChecklistItem[];
}

const WORDS: Readonly<Record<DoneBy, string>> = { review: 'the review', coordinator: 'the coordinator', person: 'you' };
const tickedBy = (words: string | undefined): DoneBy | undefined =>
  (Object.keys(WORDS) as DoneBy[]).find((by) => WORDS[by] === words);

const ITEM = /^- \[([ xX])\] (.*)$/;
const EVIDENCE = /^\s+Shown by(?: (the review|the coordinator|you))?: (.*)$/;
const MARKER = /^\s+Marked done by (the review|the coordinator|you)\.?\s*$/;

export function parseChecklist(text: string): Checklist {
  const preamble: string[] = [];
  const items: ChecklistItem[] = [];
  for (const line of text.split('\n')) {
    const [, mark, itemText = ''] = ITEM.exec(line) ?? [];
    const item = items.at(-1);
    if (mark && itemText.trim()) {
      items.push({ text: itemText.trim(), status: mark === ' ' ? 'open' : 'done', trailing: [] });
    } else if (!item) {
      preamble.push(line);
    } else if (!readUnder(item, line)) {
      item.trailing.push(line);
    }
  }
  for (const lines of [preamble, ...items.map(({ trailing }) => trailing)]) dropBlankEnd(lines);
  return { preamble, items };
}

/** Whether the line tells what shows the item, or who ticked it. */
function readUnder(item: ChecklistItem, line: string): boolean {
  const shown = item.evidence ? null : EVIDENCE.exec(line);
  const marked = shown || item.by ? null : MARKER.exec(line);
  if (shown) item.evidence = { text: shown[2]!.trim(), paths: linkedPaths(shown[2]!) };
  const by = tickedBy((shown ?? marked)?.[1]);
  if (by) item.by = by;
  return shown !== null || marked !== null;
}

function dropBlankEnd(lines: string[]): void {
  while (lines.length > 0 && lines.at(-1)!.trim() === '') lines.pop();
}

/** A line break within an item would make further lines, which could pass for items or for evidence. */
export const oneLine = (text: string): string => text.trim().replace(/\s+/g, ' ');

export function renderChecklist({ preamble, items }: Checklist): string {
  const lines = items.flatMap((item) => [
    `- [${item.status === 'done' ? 'x' : ' '}] ${oneLine(item.text)}`,
    ...proofLine(item),
    ...item.trailing,
  ]);
  return `${[...preamble, ...(preamble.length > 0 ? [''] : []), ...lines].join('\n')}\n`;
}

function proofLine({ status, evidence, by }: ChecklistItem): string[] {
  const who = by && WORDS[by];
  if (evidence) {
    return [`      Shown by${who ? ` ${who}` : ''}: ${oneLine(evidenceSentence(evidence.text, evidence.paths))}`];
  }
  return status === 'done' && who ? [`      Marked done by ${who}.`] : [];
}

/** The sentence with links to the paths that it does not link already. */
export function evidenceSentence(text: string, paths: DoneEvidence['paths']): string {
  const linked = linkedPaths(text);
  const missing = paths.filter((path) => !linked.includes(path)).map(linkTo);
  return missing.length > 0 ? `${text.trim()} (${missing.join(', ')})` : text.trim();
}

export const toDoneItems = ({ items }: Checklist): DoneItem[] =>
  items.map(({ text, status, evidence, by }) => ({ text, status, ...(evidence && { evidence }), ...(by && { by }) }));

export function findItem({ items }: Checklist, text: string): ChecklistItem | undefined {
  const wanted = text.trim().toLowerCase();
  return items.find((item) => item.text.toLowerCase() === wanted);
}

export const quotedList = (texts: readonly string[]): string => texts.map((text) => `"${text}"`).join(', ');

export const itemNotFound = (text: string, { items }: Checklist): string =>
  `No item reads "${text}". The items are: ${quotedList(items.map((item) => item.text)) || 'none yet'}.`;
