// The process of the stand-in. Started by its launcher it is the vendor's program, else the adapter in front of one.
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { FILES, readJson, tell, type ProgramName, type Scenario } from './scenario.ts';

/**
 * Without arguments these two variables tell the process who it is: the one that is set gives both
 * the program's name and, through its path, the folder with the scenario. CLAUDE_CODE_EXECUTABLE
 * goes first if both are set.
 */
const { CLAUDE_CODE_EXECUTABLE, CODEX_PATH } = process.env;
const adapted = CLAUDE_CODE_EXECUTABLE ?? CODEX_PATH;
/**
 * The launcher passes the name, its own folder and then what it was called with, so "codex login
 * status" leaves "login status" as the command.
 */
const [name, folder, ...args] =
  process.argv.length > 2
    ? (process.argv.slice(2) as [ProgramName, string, ...string[]])
    : ([CLAUDE_CODE_EXECUTABLE ? 'claude-agent' : 'codex', dirname(adapted ?? ''), 'adapter'] as const);
const scenario = readJson<Scenario>(folder, FILES.scenario, {});
const command = args.join(' ');
const signedIn = join(folder, FILES.signedIn);

tell(folder, 'started', { name, command, pid: process.pid, cwd: process.cwd(), env: process.env });
// A listener for SIGTERM replaces Node's default of ending the process, so the signal is written
// down and the process runs on.
if (scenario.ignoresTerm) process.on('SIGTERM', () => tell(folder, 'told to end', {}));

const VERSIONS: Readonly<Record<ProgramName, string>> = {
  'claude-agent': '2.1.3 (Claude Code)',
  codex: 'codex-cli 0.150.0',
  'grok-build': 'grok 1.0.13',
};

// Tested before any command, so not even "--version" is answered. The idle interval keeps the
// process from ending by itself.
if (scenario.silent) setInterval(() => undefined, 1_000);
else if (command === '--version') console.log(scenario.version ?? VERSIONS[name]);
else if (command === 'adapter' || command === 'agent stdio')
  await (await import('./agent.ts')).serve(name, folder, scenario);
else if (command === 'hang') {
  process.on('SIGTERM', () => undefined);
  setInterval(() => undefined, 1_000);
} else if (command === 'app-server') appServer();
else if (command === 'auth status --json') {
  // The marker file is the whole sign-in state. It outlives the process, so a later start sees
  // what an earlier sign-in or logout left.
  const loggedIn = existsSync(signedIn);
  console.log(
    JSON.stringify(loggedIn ? { loggedIn, email: 'ada@example.com', subscriptionType: 'max' } : { loggedIn }),
  );
} else if (command === 'login status') process.exitCode = existsSync(signedIn) ? 0 : 1;
else if (command.endsWith('logout')) rmSync(signedIn, { force: true });
else if (/login( --\S+)?$/.test(command)) await signIn();
else process.exitCode = 64;

/**
 * "at once" matches neither branch and goes straight to writing the marker.
 */
async function signIn(): Promise<void> {
  const { signIn: how = 'asks' } = scenario;
  if (how === 'never ends' || how === 'obeys') {
    if (how === 'obeys') process.on('SIGTERM', () => process.exit(0));
    console.log('Waiting for your browser…');
    return void setInterval(() => undefined, 1_000);
  }
  if (how === 'asks') {
    console.log('Open https://vendor.example/sign-in and paste the code you are shown.');
    const lines = createInterface({ input: process.stdin });
    for await (const line of lines) {
      tell(folder, 'typed', line);
      // A blank line is told of but does not count as a code; the wait goes on.
      if (line.trim()) break;
    }
    lines.close();
  }
  writeFileSync(signedIn, '');
  console.log('You are signed in.');
}

/** Codex tells of its limits here, and leaves out the protocol's version. */
function appServer(): void {
  createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line) as { id?: number; method: string; params?: unknown };
    tell(folder, method, params);
    // A message without an id is a notification: it is told of, but gets no answer.
    if (id === undefined) return;
    const result = method === 'account/rateLimits/read' ? (scenario.rateLimits ?? {}) : {};
    process.stdout.write(`${JSON.stringify({ id, result })}\n`);
  });
}
