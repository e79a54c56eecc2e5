// Texts that look like somebody's key. Each begins a word of its own, so that "task-" is no "sk-".
const SECRET_PATTERNS: readonly [name: string, pattern: RegExp][] = [
  ['a private key block', /-----BEGIN (?:[A-Z0-9]+ )*PRIVATE KEY(?: BLOCK)?-----/],
  ['an OpenAI key', /(?<![A-Za-z0-9])sk-[A-Za-z0-9_-]{20}/],
  ['a GitHub token', /(?<![A-Za-z0-9])gh[pousr]_[A-Za-z0-9]{30}/],
  ['a Slack token', /(?<![A-Za-z0-9])xox[bap]-[A-Za-z0-9-]{10}/],
  ['an AWS access key', /(?<![A-Za-z0-9])AKIA[A-Z0-9]{16}/],
  ['a JWT', /(?<![A-Za-z0-9])eyJ[A-Za-z0-9_-]{20,}\.[A-Za-z0-9_-]{20,}\./],
  ['a bearer token', /(?<![A-Za-z0-9])Bearer [A-Za-z0-9._-]{20}/],
];

/** What kind of secret a text seems to hold, if any. */
export const findSecret = (text: string): string | undefined =>
  SECRET_PATTERNS.find(([, pattern]) => pattern.test(text))?.[0];
