interface Check {
  name: string;
  ok: boolean;
  /** What was found, or why it failed. */
  detail: string;
}

interface Report {
  version: 1;
  /** The interface that native extensions must be built for. */
  abi: string;
  checks: Check[];
}

/** Looks at one native piece of the installed build. */
export interface Probe {
  name: string;
  /** Answers what it found; fails when that is not as it must be. */
  find: () => Promise<string>;
}

/** Looks at one after the other, whatever becomes of those before. */
export async function runSelfTest(probes: readonly Probe[]): Promise<Report> {
  const checks: Check[] = [];
  for (const { name, find } of probes) {
    // oxlint-disable-next-line no-await-in-loop -- so that none slows another down
    const result = await find().then(
      (detail) => ({ ok: true, detail }),
      (error: unknown) => ({ ok: false, detail: error instanceof Error ? error.message : String(error) }),
    );
    checks.push({ name, ...result });
  }
  return { version: 1, abi: process.versions.modules, checks };
}

export const selfTestExitCode = ({ checks }: Report): 0 | 1 => (checks.every(({ ok }) => ok) ? 0 : 1);
