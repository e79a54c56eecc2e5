/** What was typed in a form after `sent` went out. */
export const editsSince = <Edits extends object>(sent: Edits, now: Edits): Partial<Edits> =>
  Object.fromEntries(
    Object.entries(now).filter(([field, value]) => sent[field as keyof Edits] !== value),
  ) as Partial<Edits>;
