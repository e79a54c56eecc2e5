/** How a turn of a conversation ended. */
export interface EndedTurn {
  agent: string;
  /** What the agent said last, without its formatting. */
  reply: string;
  /** What went wrong, in a sentence. */
  trouble?: string | undefined;
  questions: readonly string[];
  /** The names of what waits for the person's word. */
  proposals: readonly string[];
}

const LONGEST = 240;

/** What somebody who cannot see the conversation is told at the end of a turn. */
export function turnSentence({ agent, reply, trouble, questions, proposals }: EndedTurn): string {
  const [first] = proposals;
  const told = [
    ...(trouble ? [`stopped: ${trouble}`] : []),
    ...(proposals.length === 1 ? [`proposes a change: ${first}`] : []),
    ...(proposals.length > 1 ? [`proposes ${proposals.length} changes`] : []),
    ...(questions.length ? [`asks: ${questions.join(' ')}`] : []),
  ];
  return `${agent} ${told.length ? told.join(', and ') : reply ? `says: ${beginningOf(reply)}` : 'has finished.'}`;
}

/** Whole when it is short; else as many whole sentences as can be listened to. */
function beginningOf(text: string): string {
  const words = text.replace(/\s+/g, ' ').trim();
  if (words.length <= LONGEST) return words;
  const start = words.slice(0, LONGEST);
  return /^.*[.!?…](?= )/u.exec(start)?.[0] ?? `${start.replace(/ \S*$/, '')}…`;
}
