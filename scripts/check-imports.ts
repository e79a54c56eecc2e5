// Holds the imports between the rooms of the house, and between the layers of the window, against the tables of who may
// import whom.
import { globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path/posix';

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
  'src/connector-servers': ['protocol'],
  'src/workers': everything,
  'src/main': ['protocol', 'storage', 'desktop', 'core', 'shared'],
  bridge: ['protocol', 'shared'],
  'src/renderer': ['protocol', 'scene', 'plugin-host', 'shared'],
};
// Of these rooms only a part is open to the other.
const onlyFiles: Record<string, RegExp> = {
  'src/workers>desktop': /^@corvelane\/desktop\/ports\/child-side$/,
};

const WINDOW = 'src/renderer/';
/**
 * The window from below: the kit, then frame and services, then what screens share. Every other folder is a screen,
 * which may use all three, but no other screen.
 */
const SHARED_LAYERS = ['ui', 'app', 'parts'];
/** They name what is loaded into the frame, so they stand above the screens. */
const TABLES = new Set(['app/screens.ts', 'app/parts.ts']);
const OF_ALL = new Set(['generated', 'gallery']);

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
      if (!target.startsWith('.')) continue;
      const path = join(dirname(file), target);
      if (!path.startsWith(`${room}/`)) problems.push(`${file}: reaches into another room by ${target}`);
      else if (file.startsWith(WINDOW) && reachesUp(file.slice(WINDOW.length), path.slice(WINDOW.length)))
        problems.push(`${file}: ${path} belongs to another screen or a higher layer; what both need moves to parts/`);
    }
  }
}
for (const problem of problems) console.error(problem);
process.exitCode = problems.length ? 1 : 0;

function reachesUp(file: string, target: string): boolean {
  const [from = '', to = ''] = [file, target].map((path) => (path.includes('/') ? path.split('/')[0] : 'gallery'));
  if (TABLES.has(file) || TABLES.has(target) || OF_ALL.has(from) || OF_ALL.has(to) || from === to) return false;
  const height = (folder: string): number => (SHARED_LAYERS.indexOf(folder) + 1 || SHARED_LAYERS.length + 1) - 1;
  return height(to) >= height(from);
}
