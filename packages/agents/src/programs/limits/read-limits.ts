// What is left of the plan that pays for a program, by the program's own word.
import { stripVTControlCharacters } from 'node:util';
import type { PlanLimits } from '@corvelane/protocol';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { codeOfFailure, messageOfFailure } from '../session/failures.ts';
import { inPlainSession, type InstalledProgram } from '../session/plain-session.ts';
import { askAppServer } from './app-server.ts';
import { limitsFrom } from './rate-limits.ts';
import { limitsFromUsageReport } from './usage-report.ts';

/**
 * Runs from before the program is started, and one signal is shared by all the steps of a read.
 */
const LIMITS_TIMEOUT_MS = 20_000;

/** Fails when there is nothing to read. What the program complained of goes to `onFailure`. */
type Reader = (
  program: InstalledProgram,
  deadline: AbortSignal,
  onFailure: (complaint: string) => void,
) => Promise<PlanLimits>;

/**
 * For an agent without an entry, readPlanLimits returns null and neither starts nor logs anything.
 */
const READERS: Partial<Record<ExternalAgentId, Reader>> = {
  'claude-agent': readUsageReport,
  // When limitsFrom rejects the answer, askAppServer has already succeeded, so the log then has no
  // stderr.
  codex: async (program, deadline, onFailure) =>
    limitsFrom(await askAppServer(program, 'account/rateLimits/read', deadline, onFailure)),
};

export const hasPlanLimits = (agentId: ExternalAgentId): boolean => READERS[agentId] !== undefined;

/** Starts the program for it. Null when it tells nothing, which the log explains. */
export async function readPlanLimits(program: InstalledProgram): Promise<PlanLimits | null> {
  const { agentId } = program;
  let complaint = '';
  try {
    const deadline = AbortSignal.timeout(LIMITS_TIMEOUT_MS);
    // The await has to stand inside the try, or a failed read would pass the catch by. The
    // callback only keeps the complaint for the log.
    return (await READERS[agentId]?.(program, deadline, (said) => (complaint = said))) ?? null;
  } catch (error) {
    // Colour codes and the like would clutter the log.
    const stderr = stripVTControlCharacters(complaint);
    console.warn(`[external_limits_read_failed] ${agentId}`, {
      code: codeOfFailure(error) ?? 'unknown',
      message: messageOfFailure(error),
      ...(stderr && { stderr }),
    });
    return null;
  }
}

function readUsageReport(
  program: InstalledProgram,
  deadline: AbortSignal,
  onFailure: (complaint: string) => void,
): Promise<PlanLimits> {
  return inPlainSession(
    program,
    {
      sessionKey: 'limits',
      systemPrompt: '',
      deadline,
      // No person takes part in this session, so a request for permission is answered with a
      // cancellation.
      onPermission: () => ({ outcome: { outcome: 'cancelled' } }),
    },
    async ({ ask, said }) => {
      await ask('/usage');
      const limits = limitsFromUsageReport(said(), new Date());
      // A Reader must fail when there is nothing to read, so the parser's null becomes an error.
      if (!limits) throw new Error('the usage report named no limit we could read');
      return limits;
    },
    (error, agent) => {
      // The complaint has to be handed over before the throw, since readPlanLimits logs it once
      // the reader fails.
      onFailure(agent?.stderrTail() ?? '');
      throw error;
    },
  );
}
