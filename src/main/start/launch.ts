import { resolve } from 'node:path';

export const WORKSPACE_FLAG = '--workspace=';
const SELF_TEST_FLAG = '--cvl-self-test';
export const USER_DATA_FLAG = '--user-data-dir=';
const TEST_PORT_FLAG = '--remote-debugging-port=';

type Arguments = readonly string[];

/** What the command line asks for. */
export interface Launch {
  /** As other launches and the next start get them: they may run in another folder than this one. */
  readonly args: Arguments;
  readonly workspace: string | null;
  readonly userData: string | null;
  readonly headless: boolean;
  /** Opens the window to every local program, which only tests want. */
  readonly testPort: number | undefined;
  readonly selfTest: boolean;
}

export function readLaunch(argv: Arguments, folder: string): Launch {
  const args = argv.map((arg) => {
    const flag = [WORKSPACE_FLAG, USER_DATA_FLAG].find((name) => arg.startsWith(name) && arg.length > name.length);
    return flag ? flag + resolve(folder, arg.slice(flag.length)) : arg;
  });
  const testPort = valueOf(args, TEST_PORT_FLAG);
  return {
    args,
    workspace: pinnedWorkspace(args),
    userData: valueOf(args, USER_DATA_FLAG),
    headless: args.includes('--headless'),
    testPort: testPort === null ? undefined : Number(testPort),
    selfTest: args.includes(SELF_TEST_FLAG),
  };
}

export const pinnedWorkspace = (args: Arguments): string | null => valueOf(args, WORKSPACE_FLAG);

/** The link through which the browser hands something back to the application. */
export const linkIn = (args: Arguments, scheme: string): string | null =>
  args.find((arg) => arg.startsWith(`${scheme}:`)) ?? null;

/** For another start of the application, which must not repeat a sign-in nor go back to the old workspace. */
export function relaunchArgs(args: Arguments, scheme: string): string[] {
  const link = linkIn(args, scheme);
  return args.filter((arg) => arg !== link && !arg.startsWith(WORKSPACE_FLAG));
}

const valueOf = (args: Arguments, flag: string): string | null =>
  args.find((arg) => arg.startsWith(flag))?.slice(flag.length) || null;
