/*
 * Works out which script starts an installed adapter package. installedAdapter locates the
 * package.json as seen from this module and reads its "bin" field; adapterBinPath picks one entry,
 * and the result is joined to the package's folder.
 */
import { readFileSync } from 'node:fs';
import { findPackageJSON } from 'node:module';
import { dirname, join } from 'node:path';
import { record, z } from '@corvelane/protocol';
import { parseJsonAs } from '@corvelane/storage';

const Bin = z.union([z.string(), z.record(z.string(), z.string())]);

class AdapterEntryError extends Error {
  override readonly name = 'AdapterEntryError';
  readonly code = 'adapter_entry_ambiguous';
  readonly packageName: string;
  readonly bins: readonly string[];
  constructor(packageName: string, bins: readonly string[]) {
    const names = bins.join(', ');
    super(`${packageName} publishes ${bins.length} bin entries (${names}) and none is named after the package`);
    this.packageName = packageName;
    this.bins = bins;
  }
}

/** The script that starts an adapter, by its package's "bin" field. */
export function adapterBinPath(packageName: string, bin: z.infer<typeof Bin>): string {
  if (typeof bin === 'string') return bin;
  const entries = new Map(Object.entries(bin));
  const own = entries.get(packageName.slice(packageName.lastIndexOf('/') + 1));
  // A single entry is taken whatever its name; none, or several without a match, ends in the
  // error.
  const [only] = entries.size === 1 ? entries.values() : [];
  const path = own ?? only;
  if (path === undefined) throw new AdapterEntryError(packageName, [...entries.keys()]);
  return path;
}

/** Null when the package is not there, or has nothing to start. */
export function installedAdapter(packageName: string): string | null {
  let description: string | undefined;
  try {
    description = findPackageJSON(packageName, import.meta.url);
  } catch {
    // The lookup throws for a package it cannot resolve.
    return null;
  }
  const found = description && parseJsonAs(readFileSync(description, 'utf8'), record({ bin: Bin }));
  return description && found && found.ok
    ? join(dirname(description), adapterBinPath(packageName, found.value.bin))
    : null;
}
