/** The title of a run that nobody wrote; work that repeats says when it was. */
export function automaticTitle(name: string, at: Date, repeats = true): string {
  if (!repeats) return name;
  const date = at.toLocaleDateString(undefined, { year: 'numeric', month: 'short', day: 'numeric' });
  const time = at.toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' });
  return `${name} · ${date} ${time}`;
}
