// It takes longer to make than a whole list to sort, and half of the processes never sort one.
let collator: Intl.Collator | undefined;

/** The order in which people expect names: "Entry 2" before "Entry 10". */
export function compareNames(a: string, b: string): number {
  collator ??= new Intl.Collator(undefined, { numeric: true });
  return collator.compare(a, b);
}
