// Stands in for the engine: says what it gets, and behaves badly when told to.
import { onParentGone, parentMessages, tellParent, type Port } from '@corvelane/desktop/child-side';

process.on('SIGINT', () => {});
const end = (): void => {
  console.log('saved');
  setTimeout(() => process.exit(), 50);
};
onParentGone(end);
parentMessages((message, ports) => {
  const { type, workspacePath } = message as { type: string; workspacePath?: string };
  console.log(`got ${type} ${workspacePath ?? ''}`);
  if (type === 'shutdown') end();
  for (const port of ports) serve(port, message);
});

let secrets: unknown;
function serve(port: Port, message: unknown): void {
  secrets = message;
  port.listen((order) => {
    if (order === 'crash') process.exit(7);
    if (order === 'fail') tellParent({ code: 'engine-failed', reason: 'history-migration-failed' });
    port.post(order);
  });
  port.begin();
}
