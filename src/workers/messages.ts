import { tellParent, type Port } from '@corvelane/desktop/ports/child-side';
import { engineFailedNotice } from '@corvelane/protocol/ipc/engine-notices';
import type { z } from '@corvelane/protocol/util/schema';
import { InitAttempt, MainToWorkerMessage } from '@corvelane/shared/engine-messages';

type Kind = MainToWorkerMessage['type'];
type Readers = {
  readonly [K in Kind]: (message: Extract<MainToWorkerMessage, { type: K }>, port: Port | undefined) => void;
};

/** Takes what the shell posts to whoever it is for. What nobody can read is logged and dropped. */
export const readMainMessage =
  (readers: Readers) =>
  (message: unknown, [port]: readonly Port[]): void => {
    const read = MainToWorkerMessage.safeParse(message);
    if (read.success) {
      const take = readers[read.data.type] as (message: MainToWorkerMessage, port: Port | undefined) => void;
      take(read.data, port);
      return;
    }
    console.error('the engine was sent a message it does not read', problemsOf(read.error));
    if (InitAttempt.safeParse(message).success) tellParent(engineFailedNotice(read.error));
  };

/** Where a message is wrong and how, without a word of what it holds: keys and sign-ins travel here. */
const problemsOf = ({ issues }: z.ZodError): string =>
  issues.map(({ path, code }) => `${path.join('.') || 'the message'}: ${code}`).join(', ');
