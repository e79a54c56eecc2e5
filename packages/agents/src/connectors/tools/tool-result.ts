// What a connector's tool answers, in the protocol's own form. So it is stored, and so the windows show it.
import type { ToolResultOutput } from '@ai-sdk/provider-utils';
import { isObject } from '@corvelane/protocol';
import { RESULT_PREVIEW_CHARS, spillOver, type ResultSpill } from '../../context/result-caps.ts';

type AnswerPart = { readonly type: string } & Readonly<Record<string, unknown>>;

export interface ToolAnswer {
  readonly content: readonly AnswerPart[];
  readonly structuredContent?: unknown;
  readonly isError?: boolean | undefined;
}

export const errorResult = (text: string): ToolAnswer => ({ content: [{ type: 'text', text }], isError: true });

const isAnswer = (value: unknown): value is ToolAnswer => isObject(value) && Array.isArray(value['content']);

/** The text of a part, also when it is that of a document. */
function textOf({ type, text, resource }: AnswerPart): string | null {
  const found = type === 'resource' && isObject(resource) ? resource['text'] : type === 'text' && text;
  return typeof found === 'string' ? found : null;
}

export const joinedText = ({ content }: ToolAnswer): string => content.flatMap((part) => textOf(part) ?? []).join('\n');

/** Keeps a long text beside the conversation and leaves a preview where its first part was. */
export async function capConnectorResult(
  answer: unknown,
  { cap, key, spill }: { cap: number; key: string; spill: ResultSpill },
): Promise<unknown> {
  if (!isAnswer(answer)) return answer;
  const text = joinedText(answer);
  if (text.length <= cap) return answer;
  const preview = await spillOver(text, { cap, keep: RESULT_PREVIEW_CHARS, key, spill });
  const first = answer.content.findIndex((part) => textOf(part) !== null);
  const content = answer.content.flatMap((part, index) => {
    if (index === first) return [{ type: 'text', text: preview }];
    return textOf(part) === null ? [part] : [];
  });
  return { ...answer, content };
}

/** What a model sees of an answer. Some cannot be shown pictures in one, and would read their bytes as text. */
export const answerForModel =
  (seesPictures: boolean) =>
  (answer: unknown): ToolResultOutput => {
    if (!isAnswer(answer)) return { type: 'json', value: (answer ?? null) as never };
    const { content, structuredContent, isError } = answer;
    if (content.length === 0 && structuredContent) return { type: 'json', value: structuredContent as never };
    if (isError) return { type: 'error-text', value: joinedText(answer) || 'The tool failed without a word.' };
    const pictures = content.filter((part) => seesPictures && isPicture(part));
    if (pictures.length === 0) return { type: 'text', value: content.map(described).join('\n') };
    return {
      type: 'content',
      value: content.map((part) =>
        pictures.includes(part)
          ? { type: 'file', mediaType: String(part['mimeType']), data: { type: 'data', data: String(part['data']) } }
          : { type: 'text', text: described(part) },
      ),
    };
  };

const isPicture = ({ type, data, mimeType }: AnswerPart): boolean =>
  type === 'image' && typeof data === 'string' && typeof mimeType === 'string';

/** Bytes are named, not quoted. */
function described(part: AnswerPart): string {
  const quoted = (key: string, value: unknown): unknown =>
    (key === 'data' || key === 'blob') && typeof value === 'string' ? `(${value.length} characters of base64)` : value;
  return textOf(part) ?? JSON.stringify(part, quoted);
}
