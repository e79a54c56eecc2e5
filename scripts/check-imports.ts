// Holds the imports between the rooms of the house against the table of who may import whom.
import { globSync, readFileSync } from 'node:fs';

const everything = [
  'protocol',
  'scene',
  'storage',
  'core',
  'plugin-host',
  'agents',
  'orchestration',
  'desktop',
  'shared',
];
const mayImport: Record<string, readonly string[]> = {
  'packages/protocol': [],
  'packages/scene': ['protocol'],
  'packages/storage': ['protocol'],
  'packages/core': ['protocol', 'scene', 'storage', 'plugin-host'],
  'packages/plugin-host': ['protocol'],
  'packages/agents': ['protocol', 'scene', 'storage'],
  'packages/orchestration': ['protocol', 'storage', 'agents'],
  'packages/desktop': ['protocol'],
  'src/shared': ['protocol'],
  'src/workers': everything,
  'src/main': ['protocol', 'storage', 'desktop', 'core', 'shared'],
  bridge: ['protocol', 'shared'],
  'src/renderer': ['protocol', 'scene', 'plugin-host', 'shared'],
};
// Of these rooms only a part is open to the other.
const onlyFiles: Record<string, RegExp> = {
  'src/workers>desktop': /^@corvelane\/desktop\/ports\/child-side$/,
};

const problems: string[] = [];
for (const [room, allowed] of Object.entries(mayImport)) {
  for (const file of globSync(`${room}/**/*.ts`, {
    exclude: (name) => name === 'node_modules' || name === 'generated',
  })) {
    if (/\.(?:test|spec)\.ts$|\/test\//.test(file)) continue;
    const text = readFileSync(file, 'utf8');
    for (const [, target = ''] of text.matchAll(/(?:from|import)\s*\(?\s*'([^']+)'/g)) {
      const other = /^@corvelane\/([\w-]+)/.exec(target)?.[1];
      if (other && other !== room.split('/').at(-1) && !allowed.includes(other))
        problems.push(`${file}: imports ${target}`);
      const only = other && onlyFiles[`${room}>${other}`];
      if (only && !only.test(target)) problems.push(`${file}: may import only ${only.source} of ${other}`);
      if (target.startsWith('.') && leavesRoom(room, file, target))
        problems.push(`${file}: reaches into another room by ${target}`);
    }
  }
}
for (const problem of problems) console.error(problem);
process.exitCode = problems.length ? 1 : 0;

function leavesRoom(room: string, file: string, target: string): boolean {
  const path = new URL(target, `file:///${file}`).pathname.slice(1);
  return !path.startsWith(`${room}/`);
}
