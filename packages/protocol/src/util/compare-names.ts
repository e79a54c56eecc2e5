/** The order in which people expect names: "Entry 2" before "Entry 10". */
export const { compare: compareNames } = new Intl.Collator(undefined, { numeric: true });
