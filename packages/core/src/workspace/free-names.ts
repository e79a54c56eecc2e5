/** A name's extension: its last dot and what follows, unless the name begins with that dot. */
export function splitExtension(path: string): { stem: string; extension: string } {
  const dot = path.lastIndexOf('.');
  const hasExtension = dot > path.lastIndexOf('/') + 1;
  return hasExtension ? { stem: path.slice(0, dot), extension: path.slice(dot) } : { stem: path, extension: '' };
}

/** The path, then the same with a number, and last with the time, which nothing else will have taken. */
export function* nameCandidates(path: string): Generator<string, void> {
  yield path;
  const { stem, extension } = splitExtension(path);
  for (let number = 2; number < 1000; number += 1) yield `${stem} ${number}${extension}`;
  yield `${stem} ${Date.now()}${extension}`;
}
