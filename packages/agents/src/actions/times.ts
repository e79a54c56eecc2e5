/** A text without white space around it, or nothing when none is left. */
export const presentTime = (time: string | undefined): string | undefined => time?.trim() || undefined;

export const isTime = (text: string): boolean => !Number.isNaN(Date.parse(text));
