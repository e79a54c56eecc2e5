import type { z } from '@corvelane/protocol';

/** One plain sentence about what is wrong with a connector's definition. */
export function firstIssueInWords(issue: z.core.$ZodIssue | undefined): string {
  if (!issue) return 'is invalid';
  const path = issue.path.filter((segment) => typeof segment === 'string').join('.');
  if (path === 'transport' && issue.code === 'invalid_value') {
    const either = new Intl.ListFormat('en', { type: 'disjunction', style: 'long' }); // too slow for every start
    return `transport must be ${either.format(issue.values.map(String)).replace(', or ', ' or ')}`;
  }
  const message = issue.message.trim();
  return message.toLowerCase().startsWith(path.toLowerCase()) ? message : `${path} ${message}`;
}
