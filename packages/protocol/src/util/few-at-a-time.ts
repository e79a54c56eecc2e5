/** Works on many things, a few of them at a time. After a failure no further one is begun. */
export async function fewAtATime<T>(
  things: Iterable<T>,
  most: number,
  work: (thing: T) => Promise<unknown>,
): Promise<void> {
  const left = things[Symbol.iterator]();
  let failure: { error: unknown } | null = null;
  const workOn = async (): Promise<void> => {
    for (let next = left.next(); !next.done && !failure; next = left.next()) {
      await work(next.value).catch((error: unknown) => (failure ??= { error }));
    }
  };
  await Promise.all(Array.from({ length: most }, workOn));
  if (failure) throw (failure as { error: unknown }).error;
}
