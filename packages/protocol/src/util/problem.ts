import { ownEntry, z } from './schema.ts';

/** One plain sentence about the first problem of a value, or nothing when the value passes. */
export function firstIssueSentence(
  schema: z.ZodType,
  value: unknown,
  fieldSentences: Readonly<Record<string, string>> = {},
): string | undefined {
  const checked = schema.safeParse(value, { reportInput: true });
  return checked.success ? undefined : issueSentence(checked.error.issues[0], fieldSentences);
}

/** The same sentence for a check that was already made, with its input reported on the issues. */
export function issueSentence(
  issue: z.core.$ZodIssue | undefined,
  fieldSentences: Readonly<Record<string, string>> = {},
): string {
  if (!issue) return 'the manifest could not be read';
  const path = issue.path.join('.');
  const own = ownEntry(fieldSentences, path);
  if (own !== undefined) return own;
  if (issue.code === 'invalid_type') {
    return issue.input === undefined ? `${path} is required` : `${path} must be a ${issue.expected}`;
  }
  if (issue.code === 'invalid_value') {
    return `${path} must be ${issue.values.length > 1 ? 'one of ' : ''}${issue.values.map(String).join(', ')}`;
  }
  return path ? `${path} ${lowerFirst(issue.message)}` : issue.message;
}

export const lowerFirst = (text: string): string => text.charAt(0).toLowerCase() + text.slice(1);
