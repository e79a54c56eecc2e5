import { isValidCron } from '@corvelane/protocol/util/cron';

/** Why nothing would ever run by an expression that somebody wrote. */
export const cronProblem = (cron: string): string | null =>
  isValidCron(cron) ? null : `“${cron.trim()}” names no time to run. Write five parts, such as 0 9 * * 1-5.`;
