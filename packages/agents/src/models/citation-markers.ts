// Some models leave marks of their citations in what they hand to tools, where nobody can read them.
import type { LanguageModelMiddleware } from 'ai';

const MARKER = /\u{e200}[^\u{e201}]*\u{e201}/gu;
const MARKED = /\u{e200}|\\ue200/iu;

function unmarked(value: unknown): unknown {
  if (typeof value === 'string') return value.replace(MARKER, '');
  if (Array.isArray(value)) return value.map(unmarked);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, unmarked(field)]));
}

/** The JSON text of a tool call's input without marks; text that is not JSON stays as it is. */
function withoutCitationMarkers(input: string): string {
  if (!MARKED.test(input)) return input;
  try {
    return JSON.stringify(unmarked(JSON.parse(input)));
  } catch {
    return input;
  }
}

export const droppingCitationMarkers: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  async wrapStream({ doStream }) {
    const { stream, ...rest } = await doStream();
    const cleaning: typeof stream = stream.pipeThrough(
      new TransformStream({
        transform(part, controller) {
          const own = part.type === 'tool-call' && !part.providerExecuted;
          controller.enqueue(own ? { ...part, input: withoutCitationMarkers(part.input) } : part);
        },
      }),
    );
    return { stream: cleaning, ...rest };
  },
};
