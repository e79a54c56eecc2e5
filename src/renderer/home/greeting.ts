const WORDS: readonly [untilHour: number, words: string][] = [
  [5, 'Working late'],
  [12, 'Good morning'],
  [18, 'Good afternoon'],
  [24, 'Good evening'],
];

export function greeting(name: string, now: number): string {
  const hour = new Date(now).getHours();
  const words = WORDS.find(([until]) => hour < until)![1];
  return name.trim() ? `${words}, ${name.trim()}.` : `${words}.`;
}
