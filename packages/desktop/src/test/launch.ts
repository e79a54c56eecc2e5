// A launch of the application that has nothing to show: it tells whether it is the first, and what the others bring.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { claimInstance, startAgain } from '../system/instance.ts';

const [userData = '', ...args] = process.argv.slice(2);
const claim = await claimInstance(userData, args, (next) => {
  console.log(`got ${next.join(' ')}`);
  if (next[0] === 'end') process.exit();
  if (next[0] === 'again') {
    void claim?.release().then(() => {
      startAgain([userData, 'successor']);
      process.exit();
    });
  }
});
if (claim) writeFileSync(join(userData, 'running'), args.join(' '));
console.log(claim ? 'first' : 'handed over');
