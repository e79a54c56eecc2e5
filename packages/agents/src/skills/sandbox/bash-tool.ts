/*
 * Wraps a given shell function as a tool for the model and cuts long output before it enters the
 * conversation.
 */
import { z } from '@corvelane/protocol';
import { tool, type Tool } from 'ai';
import type { CommandResult } from './wire.ts';

export const BASH_TOOL_NAME = 'bash';

/** The longest output, in characters, that a conversation takes of each stream. */
const MOST_OUTPUT = 30_000;

export type Shell = (command: string, signal: AbortSignal | undefined) => Promise<CommandResult>;

export const bashTool = (run: Shell, extraInstructions: string): Tool =>
  tool({
    description: `Run a command in a sandboxed bash shell. Its working folder is /workspace. Files stay there until the end \
of your turn, everything else starts afresh with each command, which may take 30 seconds. Beside the usual text tools \
there are python3 (standard library only), js-exec (JavaScript and TypeScript, in place of node), jq, yq, sqlite3 and \
rg. Nothing can be installed.

${extraInstructions}`,
    inputSchema: z.object({ command: z.string().describe('The bash command to run') }),
    // A failed command is an ordinary result with its exit code, so the model can read stderr and
    // react. Each stream is cut by itself, so long stdout takes no room from stderr.
    async execute({ command }, { abortSignal }) {
      const { stdout, stderr, exitCode } = await run(command, abortSignal);
      return { stdout: shortened(stdout), stderr: shortened(stderr), exitCode };
    },
  });

/** Errors come first or last, so the middle goes. */
function shortened(output: string): string {
  // With 50,000 characters, 20,000 are left out and the first and last 15,000 stay. Output of
  // exactly 30,000 passes whole. The note comes on top of the limit.
  const left = output.length - MOST_OUTPUT;
  if (left <= 0) return output;
  const half = MOST_OUTPUT / 2;
  const note = `[${left} characters left out. Write long output to a file under /tmp and read it in parts.]`;
  return `${output.slice(0, half)}\n${note}\n${output.slice(-half)}`;
}
