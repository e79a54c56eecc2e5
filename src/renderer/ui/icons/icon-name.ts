/** The export name of an icon that a file or a plugin names in kebab case: "file-text" is "lucideFileText". */
export function lucideName(kebab: string): string {
  return `lucide${kebab.replace(/(?:^|-)(.)/g, (_, first: string) => first.toUpperCase())}`;
}
