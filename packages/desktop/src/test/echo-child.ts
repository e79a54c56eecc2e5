// The other side of the port tests: answers what it gets, and can be told to behave badly.
import { writeFileSync } from 'node:fs';
import { onParentGone, parentMessages, tellParent, type Port } from '../ports/child-side.ts';

interface Order {
  echo?: unknown;
  say?: string;
  rest?: boolean;
  saveTo?: string;
}

const read = (message: unknown, ports: readonly Port[]): void => {
  const order = message as Order;
  if ('echo' in order) tellParent(order.echo);
  if (order.say) process.stdout.write(order.say);
  if (order.rest) {
    // Messages that come while nobody reads must wait.
    stop();
    setTimeout(() => (stop = parentMessages(read)), 50);
  }
  if (order.saveTo) {
    const file = order.saveTo;
    setInterval(() => {}, 1000);
    onParentGone(() => {
      process.stderr.write('saving\n');
      setTimeout(() => {
        writeFileSync(file, 'saved');
        process.exit();
      }, 50);
    });
  }
  for (const port of ports) {
    port.listen((value) => port.post(value));
    port.onClosed(() => tellParent('closed'));
    port.begin();
  }
};
let stop = parentMessages(read);
