/** What the model is told of the time, since it has no clock of its own. */
export function timeSentence(now = new Date()): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const time = now.toLocaleString('en-GB', { dateStyle: 'full', timeStyle: 'short' });
  return `It is ${time} (${timeZone}).`;
}
