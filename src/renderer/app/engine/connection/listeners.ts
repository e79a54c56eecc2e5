/** Functions told of something in the order in which they joined. One that fails does not silence the others. */
export function listeners<Args extends unknown[]>(failure: string) {
  const joined = new Set<(...args: Args) => void>();
  return {
    add: (listener: (...args: Args) => void): (() => void) => {
      joined.add(listener);
      return () => void joined.delete(listener);
    },
    tell: (...args: Args): void => {
      for (const listener of Array.from(joined)) {
        try {
          listener(...args);
        } catch (error) {
          console.error(failure, error);
        }
      }
    },
  };
}
