// A stand-in for the vendors' agent programs: a real process that speaks the real protocol and calls the real tools.
import { readFileSync, writeFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { FILES, writeJson, type ProgramName, type Scenario } from './scenario.ts';

export type { ProgramName, Scenario, Step, Turn } from './scenario.ts';

const COMMANDS: Readonly<Record<ProgramName, string>> = {
  'claude-agent': 'claude',
  codex: 'codex',
  'grok-build': 'grok',
};
const PROGRAM = join(import.meta.dirname, 'program.ts');

/** What `resolveAdapter` of the host answers for it. */
export const STAND_IN_ADAPTER = PROGRAM;

/** The executable file of a program, which works wherever it is put. It needs a system that runs shell scripts. */
export const launcher = (name: ProgramName): string =>
  `#!/bin/sh\nexec '${process.execPath}' '${PROGRAM}' ${name} "$(dirname "$0")" "$@"\n`;

export interface Told {
  what: string;
  // oxlint-disable-next-line typescript/no-explicit-any -- tests look into it as they please
  detail: any;
}

export interface StandInProgram {
  readonly executable: string;
  /** The search path entry under which it is found by name. */
  readonly folder: string;
  /** Takes the place of what it was to do. Turns begin at the first again. */
  play(scenario: Scenario): void;
  /** What it was started with, asked and answered, the oldest first. */
  told(): Told[];
  /** The details of one kind. */
  toldOf(what: string): Told['detail'][];
}

export async function placeProgram(
  name: ProgramName,
  folder: string,
  scenario: Scenario = {},
): Promise<StandInProgram> {
  await mkdir(folder, { recursive: true });
  const executable = join(folder, COMMANDS[name]);
  writeFileSync(executable, launcher(name), { mode: 0o755 });
  const play = (next: Scenario): void => {
    writeJson(folder, FILES.scenario, next);
    writeJson(folder, FILES.played, 0);
  };
  play(scenario);
  writeFileSync(join(folder, FILES.told), '');
  const told = (): Told[] =>
    readFileSync(join(folder, FILES.told), 'utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line) as Told);
  return {
    executable,
    folder,
    play,
    told,
    toldOf: (wanted) => told().flatMap(({ what, detail }) => (what === wanted ? [detail] : [])),
  };
}

/** Whether a process runs. One that ended and waits for its parent to notice does not. */
export function isRunning(pid: number): boolean {
  try {
    return !/^\d+ \(.*\) Z/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}
