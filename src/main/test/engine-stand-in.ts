// Stands in for the engine: says what it gets, and behaves badly when told to.
import { onParentGone, parentMessages, tellParent, type Port } from '@corvelane/desktop/ports/child-side';

const end = (): void => {
  // Written for a vanished parent and for a shutdown alike, before the delayed exit.
  console.log('saved');
  setTimeout(() => process.exit(), 50);
};

function obey(order: unknown): void {
  // Runs before the message is echoed or logged, so this order ends the process with code 7 and
  // gets no reply.
  if (order === 'crash') process.exit(7);
  if (order === 'fail') tellParent({ code: 'engine-failed', reason: 'history-migration-failed' });
}

function serve(port: Port): void {
  port.listen((value) => {
    obey(value);
    port.post(value);
  });
  port.begin();
}

onParentGone(end);
parentMessages((message, ports) => {
  obey(message);
  const { type, workspacePath = '', expected } = message as Partial<Record<string, string>>;
  console.log(`got ${type} ${workspacePath}${expected ? ` ${expected}` : ''}`);
  if (type === 'shutdown') end();
  ports.forEach(serve);
});
