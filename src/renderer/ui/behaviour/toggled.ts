/** The same set, with or without one item. */
export const toggled = <Item>(items: ReadonlySet<Item>, item: Item, isIn: boolean): ReadonlySet<Item> =>
  new Set(isIn ? [...items, item] : [...items].filter((other) => other !== item));
