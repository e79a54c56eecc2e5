import { errorCode, INTERNAL_ERROR, REQUEST_FAILED_SENTENCE, RpcError, type RefusalCode } from '@corvelane/protocol';
import { isEngineGone } from '../../app/engine/connection/reads.ts';
import { engineUnavailableSentence, errorSentence } from '../../app/failure-sentences.ts';

/** Why a frame's call was not carried out, in words that the frame may see. */
class FrameRefusal extends Error {}

export function refuse(sentence: string): never {
  throw new FrameRefusal(sentence);
}

/** The application's own sentence for a failure; a failure's message may tell more than a frame is to know. */
function sentenceFor(error: unknown): string | undefined {
  const code = errorCode(error);
  if (code === undefined) return undefined;
  if (isEngineGone(code)) return engineUnavailableSentence({ code });
  return (
    errorSentence(new RpcError('', code as RefusalCode, error instanceof RpcError ? error.data : undefined)) ||
    undefined
  );
}

const isSystemCode = (code: string): boolean => /^E[A-Z0-9_]+$/.test(code);

/** Does a frame's work in the workspace. `tells` lets it see what the web or a plugin said by itself. */
export async function forFrame<T>(work: () => Promise<T>, { tells = false } = {}): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof FrameRefusal) throw error;
    const code = errorCode(error);
    const ownWords = tells && code !== undefined && code !== INTERNAL_ERROR && !isSystemCode(code);
    refuse(sentenceFor(error) ?? (ownWords && error instanceof Error ? error.message : REQUEST_FAILED_SENTENCE));
  }
}
