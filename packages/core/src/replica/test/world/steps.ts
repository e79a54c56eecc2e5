// What can happen to folders that follow one workspace, told in words that can be read back and played again.

export const DEVICES = ['A', 'B', 'C'] as const;
export type DeviceName = (typeof DEVICES)[number];

/** One thing that happens. A step that makes no sense where it comes does nothing, so that a trace can lose any. */
export interface Step {
  on: DeviceName | 'cloud';
  do: string;
  path?: string;
  to?: string;
  word?: string;
  /** For a round: the connection breaks at this request. */
  cut?: number;
  /** The cloud had done already what was asked. */
  lost?: boolean;
  /** The application is killed before this lasting step. */
  kill?: number;
  /** What happens before the round's n-th request. */
  during?: { at: number; step: Step };
}

/** In two words. */
const LONG_DEEDS = ['forget feed', 'restore there'];

export const tell = ({ on, do: deed, path, to, word, cut, lost, kill, during }: Step): string =>
  [
    on,
    deed,
    path,
    to !== undefined && `-> ${to}`,
    word && `+${word}`,
    cut && `(cut ${cut}${lost ? ' lost' : ''})`,
    kill && `(kill ${kill})`,
    during && `[${during.at}: ${tell(during.step)}]`,
  ]
    .filter(Boolean)
    .join(' ');

export const tellAll = (trace: readonly Step[]): string => trace.map(tell).join('; ');

export const readTrace = (text: string): Step[] =>
  text
    .split(';')
    .map((line) => line.trim())
    .filter(Boolean)
    .map(readStep);

function readStep(line: string): Step {
  const [, before = line, at, inner] = /^(.*?)(?: \[(\d+): (.*)\])?$/.exec(line) ?? [];
  const [, on, rest = ''] = /^(A|B|C|cloud) (.*)$/.exec(before) ?? [];
  if (!on) throw new Error(`no step: ${line}`);
  const deed = LONG_DEEDS.find((long) => rest.startsWith(long)) ?? rest.split(' ')[0]!;
  const said = rest.slice(deed.length);
  const cut = /\(cut (\d+)( lost)?\)/.exec(said);
  const kill = /\(kill (\d+)\)/.exec(said);
  const word = /\+(\w+)/.exec(said);
  const [path, to] = said
    .replace(/\(.*\)|\+\w+/g, '')
    .split('->')
    .map((part) => part.trim());
  return {
    on: on as Step['on'],
    do: deed,
    ...(path && { path }),
    ...(to !== undefined && { to }),
    ...(word && { word: word[1]! }),
    ...(cut && { cut: Number(cut[1]), lost: cut[2] !== undefined }),
    ...(kill && { kill: Number(kill[1]) }),
    ...(inner && { during: { at: Number(at), step: readStep(inner) } }),
  };
}

/** Chance that comes out the same for the same seed. */
export class Chance {
  #state: number;
  constructor(seed: number) {
    this.#state = (seed * 2654435761) >>> 0 || 1;
    for (let n = 0; n < 5; n++) this.next();
  }

  next(): number {
    let x = this.#state;
    x ^= x << 13;
    x >>>= 0;
    x ^= x >>> 17;
    x ^= x << 5;
    this.#state = x >>> 0;
    return this.#state / 2 ** 32;
  }

  under(most: number): number {
    return Math.floor(this.next() * most);
  }

  one<T>(things: readonly T[]): T {
    return things[this.under(things.length)]!;
  }

  is(probability: number): boolean {
    return this.next() < probability;
  }
}

const FILES = ['a.md', 'b.md', 'c.txt', 'F/a.md', 'F/c.txt', 'G/a.md', 'F/G/a.md', 'd.excalidraw', 'F/d.excalidraw'];
const FOLDERS = ['F', 'G', 'F/G', 'H'];

/** Which deeds come how often, by what a trace is to try out. */
export const KINDS = {
  simple: 'write write move delete folder watch round round calm',
  programs: 'write save replace move mv swap rm delete folder watch round round calm',
  closed: 'write save replace move mv swap rm delete folder watch round stop start restart calm',
  trash: 'write move delete delete restore restore folder watch round round calm forget-feed restore-there',
  mounts: 'write write save mv move delete unmount mount watch watch round round calm restart',
  editors: 'write save open open type type type close mv move watch round calm rm restart',
  three: 'write write save mv move swap delete rm folder watch round round calm forget-feed join exclude restart',
  all: 'write write write round round round save replace move mv swap rm delete restore folder watch stop start restart calm open type close join forget-feed',
} as const;
export type Kind = keyof typeof KINDS;

/** Makes up the next step for somebody who sees what is in the folders. Nothing when chance wants none. */
export function nextStep(
  chance: Chance,
  kind: Kind,
  word: string,
  {
    devices,
    contents,
    isRough,
  }: { devices: readonly DeviceName[]; contents: (on: DeviceName) => string[]; isRough: boolean },
): Step | null {
  const on = chance.one(devices);
  const deed = chance.one(KINDS[kind].split(' ')).replace('-', ' ');
  const there = contents(on);
  const some = (): string => (there.length > 0 && chance.is(0.85) ? chance.one(there) : chance.one(FILES));
  switch (deed) {
    case 'calm':
      return chance.is(0.5) ? { on, do: deed } : null;
    case 'forget feed':
      return { on: 'cloud', do: deed };
    case 'restore there':
      return { on: 'cloud', do: deed, word: String(chance.under(9)) };
    case 'exclude':
      return chance.is(0.2) ? { on, do: deed, path: chance.one(['F', 'G']) } : null;
    case 'folder':
      return { on, do: deed, path: chance.one(FOLDERS) };
    case 'write':
    case 'save':
    case 'replace':
    case 'type':
      return { on, do: deed, path: chance.is(0.5) ? some() : chance.one(FILES), word };
    case 'swap':
      return { on, do: deed, path: some(), to: some() };
    case 'move':
    case 'mv': {
      const path = some();
      return { on, do: deed, path, to: path.includes('.') ? chance.one(FILES) : chance.one(FOLDERS) };
    }
    case 'restore':
      return { on, do: deed, path: chance.one(FILES) };
    case 'delete':
    case 'rm':
    case 'open':
    case 'close':
      return { on, do: deed, path: some() };
    case 'round': {
      const round: Step = { on, do: deed };
      if (!isRough) return round;
      if (chance.is(0.2)) return { ...round, cut: 1 + chance.under(6), lost: chance.is(0.6) };
      if (chance.is(0.2)) return { ...round, kill: 1 + chance.under(40) };
      const inner = chance.is(0.25) ? nextStep(chance, kind, word, { devices, contents, isRough: false }) : null;
      return inner && inner.do !== 'calm' ? { ...round, during: { at: 1 + chance.under(6), step: inner } } : round;
    }
    default:
      return { on, do: deed };
  }
}
