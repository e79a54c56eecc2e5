import type { LanguageModelV4, LanguageModelV4CallOptions } from '@ai-sdk/provider';
import { wrapLanguageModel, type LanguageModel } from 'ai';
import { droppingCitationMarkers } from '../../models/citation-markers.ts';
import type { ToolChars } from '../run/input-breakdown.ts';
import { jsonChars } from './json-chars.ts';

export interface SentRequest {
  /** The length of each definition sent, by tool name. */
  readonly toolChars: ToolChars;
  readonly messageChars: readonly number[];
}

/** The model without the tools that are hidden at the time of a request, and with word of what each request carries. */
export const hidingUnsentTools = (
  model: LanguageModel,
  hides: (toolName: string) => boolean,
  onRequest: (sent: SentRequest) => void,
): LanguageModelV4 =>
  wrapLanguageModel({
    model: model as LanguageModelV4,
    middleware: [
      droppingCitationMarkers,
      {
        specificationVersion: 'v4',
        async transformParams({ params }) {
          const tools = params.tools?.filter(({ name }) => !hides(name));
          onRequest({ toolChars: toolCharsOf(tools), messageChars: messageCharsOf(params) });
          return { ...params, tools: tools?.length ? tools : undefined };
        },
      },
    ],
  });

/** Tools that the provider runs itself take no room in the request. */
const toolCharsOf = (tools: LanguageModelV4CallOptions['tools'] = []): ToolChars =>
  Object.fromEntries(tools.flatMap((tool) => (tool.type === 'function' ? [[tool.name, jsonChars(tool)]] : [])));

const messageCharsOf = ({ prompt }: LanguageModelV4CallOptions): number[] =>
  prompt.filter(({ role }) => role !== 'system').map(jsonChars);

/** The model with word of how long the prompt of each request is. */
export const countingPrompts = (model: LanguageModel, onRequest: (promptChars: number) => void): LanguageModelV4 =>
  wrapLanguageModel({
    model: model as LanguageModelV4,
    middleware: {
      specificationVersion: 'v4',
      async transformParams({ params }) {
        onRequest(jsonChars(params.prompt));
        return params;
      },
    },
  });
