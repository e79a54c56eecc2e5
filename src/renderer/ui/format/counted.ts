/** "1 page", "2 pages". */
export const counted = (count: number, one: string, many = `${one}s`): string => `${count} ${count === 1 ? one : many}`;

const english = new Intl.ListFormat('en', { type: 'conjunction' });
/** "a, b, and c". */
export const listed = (items: readonly string[]): string => english.format(items);
