// Estimates how a run's input tokens divide by origin, from the lengths of what its model requests carried.
import type { InputBreakdown } from '@corvelane/protocol';

/** The tools of the skill sandbox, whose definitions count as skills. */
const SKILL_TOOL_NAMES: ReadonlySet<string> = new Set(['skill', 'bash']);

export interface ConnectorPrefix {
  /** The connector's name. */
  connector: string;
  /** What the names of its tools begin with. */
  prefix: string;
}

/** Characters by origin, in the order in which `requestChars` lays them down, and the tools sent of each connector. */
export interface RequestChars {
  parts: readonly number[];
  connectorTools: readonly number[];
}

export type ToolChars = Readonly<Record<string, number>>;

/** Each tool counts for the first connector whose prefix it has. */
export function connectorToolChars(
  toolChars: ToolChars,
  connectors: readonly ConnectorPrefix[],
): { connector: string; tools: number; chars: number }[] {
  const left = new Map(Object.entries(toolChars));
  return connectors.map(({ connector, prefix }) => {
    const own = [...left].filter(([name]) => name.startsWith(prefix));
    for (const [name] of own) left.delete(name);
    return { connector, tools: own.length, chars: sum(own.map(([, chars]) => chars)) };
  });
}

export interface MeasuredRequest {
  /** By tool name, the length of each definition sent. */
  sent: { toolChars: ToolChars; messageChars: readonly number[] };
  core: string;
  memory: string;
  catalog: string;
  startsWithDigest: boolean;
  connectors: readonly ConnectorPrefix[];
}

export function requestChars(request: MeasuredRequest): RequestChars {
  const { toolChars, messageChars } = request.sent;
  const connectors = connectorToolChars(toolChars, request.connectors);
  const ofConnectors = connectors.map(({ chars }) => chars);
  const skills = sum([...SKILL_TOOL_NAMES].map((name) => toolChars[name] ?? 0));
  const workspace = Math.max(0, sum(Object.values(toolChars)) - skills - sum(ofConnectors));
  const digest = request.startsWithDigest ? (messageChars[0] ?? 0) : 0;
  const { core, memory, catalog } = request;
  const conversation = sum(messageChars) - digest;
  return {
    parts: [core.length, workspace, skills, memory.length, catalog.length, ...ofConnectors, digest, conversation],
    connectorTools: connectors.map(({ tools }) => tools),
  };
}

/** Sums the requests of a run; of a connector's tools the largest number sent at once counts. */
export function addRequestChars(total: RequestChars | undefined, next: RequestChars): RequestChars {
  if (!total) return next;
  return {
    parts: next.parts.map((chars, index) => chars + (total.parts[index] ?? 0)),
    connectorTools: next.connectorTools.map((tools, index) => Math.max(tools, total.connectorTools[index] ?? 0)),
  };
}

/** Whole shares of a total, in proportion to the numbers; what rounding leaves goes to the largest fractions. */
export function scaleToTotal(numbers: readonly number[], total: number): number[] {
  const all = sum(numbers);
  if (all <= 0 || total <= 0) return numbers.map(() => 0);
  const exact = numbers.map((number) => (number / all) * total);
  const shares = exact.map(Math.floor);
  const left = total - sum(shares);
  const byFraction = exact.map((_, index) => index).sort((a, b) => fraction(exact[b]!) - fraction(exact[a]!) || a - b);
  for (const index of byFraction.slice(0, left)) shares[index]! += 1;
  return shares;
}

interface MeasuredRun {
  input: number;
  cacheRead: number;
  requests: number;
  chars: RequestChars;
  /** What the requests that wrote a digest carried. */
  summaryCallChars: number;
  connectors: readonly ConnectorPrefix[];
}

export function estimateInputBreakdown(run: MeasuredRun): InputBreakdown {
  const { input, cacheRead, requests, chars, connectors } = run;
  const tokens = scaleToTotal([...chars.parts, run.summaryCallChars], input);
  const [systemPrompt = 0, workspaceTools = 0, skills = 0, memory = 0, catalog = 0, ...rest] = tokens;
  const loadedTools = connectors.map(({ connector }, index) => ({
    connector,
    tools: chars.connectorTools[index] ?? 0,
    tokens: rest[index] ?? 0,
  }));
  const [digest = 0, conversation = 0, summaryCall = 0] = rest.slice(connectors.length);
  return {
    input,
    requests,
    basis: 'wire',
    cacheRead,
    systemPrompt,
    workspaceTools,
    skills,
    memory,
    catalog,
    loadedTools: loadedTools.filter(({ tools }) => tools > 0),
    digest,
    conversation,
    summaryCall,
  };
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0);
const fraction = (number: number): number => number - Math.floor(number);
