/*
 * Reads the name, headline, story and steps of a template from its README. The text becomes a list
 * of top-level blocks, which two headings divide: the title and "How it works". What is missing is
 * collected and thrown together at the end, so the parts before that must cope with gaps.
 */
import type { TemplateReadme } from '@corvelane/protocol/model/plugins/templates';
import { fromMarkdown } from 'mdast-util-from-markdown';
import { toString } from 'mdast-util-to-string';
import { TemplateInvalid } from './template-invalid.ts';

export interface BundleReadme extends TemplateReadme {
  readonly name: string;
}

const HOW_IT_WORKS = 'how it works';

type Block = ReturnType<typeof fromMarkdown>['children'][number];
type ListItem = Extract<Block, { type: 'list' }>['children'][number];

/** The template's story and its steps; fails with all that is missing. */
export function parseReadme(text: string): BundleReadme {
  const blocks = fromMarkdown(text).children;
  const title = blocks.findIndex(({ type }) => type === 'heading');
  const how = blocks.findIndex((block) => block.type === 'heading' && isHowItWorks(block));
  // Only paragraphs between the two headings count; lists and images of their own are passed over.
  // Without a title the slice starts at 0.
  const [headline, ...story] = blocks
    .slice(title + 1, how < 0 ? blocks.length : how)
    .flatMap((block) => (block.type === 'paragraph' ? [toString(block)] : []));
  // The list need not follow the heading directly; bullet lists are skipped.
  const list = how < 0 ? undefined : blocks.slice(how + 1).find((block) => block.type === 'list' && block.ordered);
  const items = list?.type === 'list' ? list.children : [];
  const steps = items.map(readStep);

  const reasons: string[] = [];
  if (title < 0) reasons.push('README.md has no title heading.');
  if (headline === undefined) reasons.push('README.md has no headline paragraph under its title.');
  if (steps.length === 0) reasons.push('README.md has no "How it works" numbered list.');
  else if (steps.includes(null)) {
    reasons.push('README.md has a "How it works" step that does not start with a bold sentence.');
  }
  if (reasons.length > 0) throw new TemplateInvalid(...reasons);
  return { name: toString(blocks[title]), headline: headline!, story, steps: steps.filter((step) => step !== null) };
}

const isHowItWorks = (heading: Block): boolean => toString(heading).trim().toLowerCase() === HOW_IT_WORKS;

/**
 * "**Pick a folder.** Then wait." gives the lead "Pick a folder." and the rest "Then wait." Later
 * paragraphs of a step are not read.
 */
function readStep({ children: [first] }: ListItem): { lead: string; rest: string } | null {
  if (first?.type !== 'paragraph') return null;
  const [lead, ...rest] = first.children;
  return lead?.type === 'strong' ? { lead: toString(lead), rest: toString(rest).trim() } : null;
}
