import type { LanguageModelV4 } from '@ai-sdk/provider';
import { wrapLanguageModel } from 'ai';

/** The library times the silence of a model only once its answer has begun. This one is also given up before that. */
export const answeringInTime = (model: LanguageModelV4, limitMs: number, giveUp: () => void): LanguageModelV4 =>
  wrapLanguageModel({
    model,
    middleware: {
      specificationVersion: 'v4',
      async wrapStream({ doStream }) {
        const timer = setTimeout(giveUp, limitMs);
        try {
          return await doStream();
        } finally {
          clearTimeout(timer);
        }
      },
    },
  });
