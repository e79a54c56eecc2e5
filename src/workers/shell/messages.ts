import { tellParent, type Port } from '@corvelane/desktop/ports/child-side';
import { engineFailedNotice } from '@corvelane/protocol/ipc/engine-notices';
import type { z } from '@corvelane/protocol/util/schema';
import { InitAttempt, MainToWorkerMessage } from '@corvelane/shared/engine-messages';

type Kind = MainToWorkerMessage['type'];
type MessageOf<K extends Kind> = Extract<MainToWorkerMessage, { type: K }>;
type Reader = (message: never, port: Port | undefined) => void;

/** What the shell posts to this process, each kind for whoever reads it. */
export class ShellMessages {
  readonly #readers = new Map<Kind, Reader>();
  readonly #waiting: { message: MainToWorkerMessage; port: Port | undefined }[] = [];

  /** There is one reader for each kind. What came before it is read at once. */
  read<K extends Kind>(kind: K, reader: (message: MessageOf<K>, port: Port | undefined) => void): void {
    this.#readers.set(kind, reader);
    const came = this.#waiting.filter(({ message }) => message.type === kind);
    for (const early of came) {
      this.#waiting.splice(this.#waiting.indexOf(early), 1);
      this.#hand(early.message, early.port);
    }
  }

  /** What nobody can read is logged and dropped. */
  readonly take = (message: unknown, [port]: readonly Port[]): void => {
    const read = MainToWorkerMessage.safeParse(message);
    if (read.success) return this.#hand(read.data, port);
    console.error('the engine was sent a message it does not read', problemsOf(read.error));
    if (InitAttempt.safeParse(message).success) tellParent(engineFailedNotice(read.error));
  };

  readonly tell = tellParent;

  #hand(message: MainToWorkerMessage, port: Port | undefined): void {
    const reader = this.#readers.get(message.type);
    if (reader) reader(message as never, port);
    else this.#waiting.push({ message, port });
  }
}

/** Where a message is wrong and how, without a word of what it holds: keys and sign-ins travel here. */
const problemsOf = ({ issues }: z.ZodError): string =>
  issues.map(({ path, code }) => `${path.join('.') || 'the message'}: ${code}`).join(', ');
