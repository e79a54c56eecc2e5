import type { MachineResources } from '@corvelane/shared/bridge/system';

interface Load {
  name: string;
  cpu: number;
  memoryBytes: number;
}
export type SortBy = 'memory' | 'cpu' | 'name';

type Process = MachineResources['processes'][number];

const finite = (value: number): number => (Number.isFinite(value) ? Math.max(0, value) : 0);

export const formatCpu = (value: number): string => `${finite(value).toFixed(1)}%`;

/** In whole percent, 100 at most. */
export const share = (part: number, whole: number): number =>
  whole > 0 ? Math.min(100, Math.round((finite(part) / whole) * 100)) : 0;

export const together = (name: string, processes: readonly Process[]): Load => ({
  name,
  cpu: processes.reduce((sum, { cpu }) => sum + finite(cpu), 0),
  memoryBytes: processes.reduce((sum, { memoryBytes }) => sum + finite(memoryBytes), 0),
});

const groupOf = ({ kind, name }: Process): string => {
  if (kind === 'engine') return 'Engine';
  return name === 'Main' ? 'Main' : name === 'Window' ? 'Renderer' : 'Other';
};

/** The application's parts, the greatest first unless they are sorted by name. */
export function parts(processes: readonly Process[], by: SortBy): Load[] {
  const sizeOf = (load: Load): number => (by === 'name' ? 0 : by === 'cpu' ? load.cpu : load.memoryBytes);
  return Object.entries(Object.groupBy(processes, groupOf))
    .map(([name, some]) => together(name, some!))
    .toSorted((a, b) => sizeOf(b) - sizeOf(a) || a.name.localeCompare(b.name));
}

/** Who has the computer's memory. */
export function memorySplit({ totalBytes, usedBytes }: MachineResources['host'], appBytes: number) {
  const free = finite(totalBytes - usedBytes);
  return { app: appBytes, other: finite(totalBytes - appBytes - free), free };
}
