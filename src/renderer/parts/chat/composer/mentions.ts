// "@" names agents, tasks and documents, "/" names skills. A name counts only while it is one that was picked or exists,
// so what a person types stays text until it means something.
import { wikiLinksIn } from '../../../app/markdown/wiki-links.ts';

export interface KnownMention {
  kind: 'page' | 'agent' | 'skill';
  label: string;
  /** A path, an agent's id or a skill's key. */
  target: string;
}

interface MentionSegment {
  text: string;
  mention?: KnownMention;
}

interface MentionRange {
  mention: KnownMention;
  from: number;
  to: number;
  /** What is shown of it, if not the words themselves. */
  text?: string;
}

/** A name that is being typed. */
export interface MentionTrigger {
  sigil: '@' | '/';
  query: string;
  /** Where the sigil stands. */
  start: number;
}

export const MENTION_ICONS = { page: 'lucideFileText', agent: 'lucideUsers', skill: 'lucideSparkles' } as const;

const SIGIL = /(?<![^\s(["'])[@/]/gu;
const NAME_GOES_ON = /^[\p{L}\p{N}_-]/u;
const TYPED = /(?<![^\s(["'])([@/])(\S*)$/u;

export function mentionTrigger(textBeforeCaret: string): MentionTrigger | null {
  const match = TYPED.exec(textBeforeCaret);
  return match && { sigil: match[1] as '@' | '/', query: match[2]!, start: match.index };
}

export function mentionRanges(text: string, known: readonly KnownMention[]): MentionRange[] {
  // The longest name first, so that "@Launch plan" is not "@Launch".
  const names = known.toSorted((a, b) => b.label.length - a.label.length);
  const ranges: MentionRange[] = [];
  for (const { 0: sigil, index: from } of names.length ? text.matchAll(SIGIL) : []) {
    if (from < (ranges.at(-1)?.to ?? 0)) continue;
    const mention = names.find(({ kind, label }) => {
      const typed = text.slice(from + 1, from + 1 + label.length);
      const isNamed = sigil === (kind === 'skill' ? '/' : '@') && typed.toLowerCase() === label.toLowerCase();
      return isNamed && label && !NAME_GOES_ON.test(text.slice(from + 1 + label.length));
    });
    if (mention) ranges.push({ mention, from, to: from + 1 + mention.label.length });
  }
  return ranges;
}

/** The text cut into mentions and what stands between them. Pages may also be named as pages do it: "[[Launch plan]]". */
export const splitMentions = (text: string, known: readonly KnownMention[]): MentionSegment[] =>
  splitAt(text, mentionRanges(text, known)).flatMap((segment) =>
    segment.mention ? [segment] : splitAt(segment.text, linkRanges(segment.text)),
  );

const linkRanges = (text: string): MentionRange[] =>
  wikiLinksIn(text).map(({ start, end, label, target }) => ({
    mention: { kind: 'page', label, target },
    from: start,
    to: end,
    text: label,
  }));

function splitAt(text: string, ranges: readonly MentionRange[]): MentionSegment[] {
  const segments: MentionSegment[] = [];
  let at = 0;
  for (const { mention, from, to, text: shown = text.slice(from, to) } of ranges) {
    if (from > at) segments.push({ text: text.slice(at, from) });
    segments.push({ text: shown, mention });
    at = to;
  }
  if (at < text.length || !segments.length) segments.push({ text: text.slice(at) });
  return segments;
}

interface SlashCommand {
  token: string;
}

/** The plugin's command that a whole message is, with the words after it. A skill of the same name comes first. */
export function slashCommandOf<Command extends SlashCommand>(
  message: string,
  commands: readonly Command[],
  skillKeys: readonly string[],
): { command: Command; text: string } | null {
  const [, token, text = ''] = /^\/(\S+)[ \t]*([^]*)$/.exec(message) ?? [];
  const command =
    token === undefined || skillKeys.includes(token) ? undefined : commands.find((c) => c.token === token);
  return command ? { command, text } : null;
}
