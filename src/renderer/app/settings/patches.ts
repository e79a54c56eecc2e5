import type { WorkspaceSettingsPatch } from '@corvelane/protocol';

/** Lays newer settings over older ones, field by field within each section. */
export function laidOver<Older extends WorkspaceSettingsPatch>(older: Older, newer: WorkspaceSettingsPatch): Older {
  const sections = Object.entries(newer).map(([name, section]) => [
    name,
    { ...older[name as keyof WorkspaceSettingsPatch], ...section },
  ]);
  return { ...older, ...Object.fromEntries(sections) };
}

/** The map with one entry changed, or without it for null. */
export function withEntry<T>(map: Readonly<Record<string, T>>, key: string, value: T | null): Record<string, T> {
  const { [key]: _, ...others } = map;
  return value === null ? others : { ...others, [key]: value };
}
