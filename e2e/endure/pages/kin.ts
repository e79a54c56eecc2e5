/** Which pages may hold each other's words, because one was renamed to the other's name, or took its place. */
export class Kin {
  readonly #next = new Map<string, string>();

  join(one: string, other: string): void {
    const [first, second] = [this.#of(one), this.#of(other)];
    if (first !== second) this.#next.set(first, second);
  }

  areKin = (one: string, other: string): boolean => this.#of(one) === this.#of(other);

  /** A page that comes back beside another has its name and a number. */
  #of(path: string): string {
    let name = path.replace(/ \d+\.md$/, '.md');
    for (let next = this.#next.get(name); next !== undefined; next = this.#next.get(name)) name = next;
    return name;
  }
}
