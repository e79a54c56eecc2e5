import { record, z } from '../../util/schema.ts';
import { AgentId } from './agent-ids.ts';
import { ConnectorId } from '../connectors/connectors.ts';
import { EventSubscription } from '../work/events.ts';
import { ConnectorGrantMode } from '../vocabulary.ts';

export const TOOL_FAMILIES = ['read', 'write', 'artifacts', 'webFetch', 'webSearch'] as const;
export type ToolFamily = (typeof TOOL_FAMILIES)[number];

/** The built-in skill for building HTML artifacts. */
export const ARTIFACTS_SKILL_KEY = 'artifacts';

const familySwitch = z.boolean().optional();

/** A family is on unless its switch is false. */
export const PersonaTools = record({
  read: familySwitch,
  write: familySwitch,
  artifacts: familySwitch,
  webFetch: familySwitch,
  webSearch: familySwitch,
} satisfies Record<ToolFamily, z.ZodType>);
export type PersonaTools = z.infer<typeof PersonaTools>;

export function toolFamilyOn(holder: { tools?: PersonaTools | undefined }, family: ToolFamily): boolean {
  return holder.tools?.[family] !== false;
}

/** How an agent runs by itself. */
export const Routine = record({
  /** A five-field cron expression. */
  schedule: z.string().optional(),
  on: z.array(EventSubscription).optional(),
  /** The cloud runs this routine, so no device does. */
  cloud: z.boolean().optional(),
});
export type Routine = z.infer<typeof Routine>;

/** The frontmatter of an agent page. */
export const PersonaFrontmatter = record({
  id: AgentId,
  role: z.string().optional(),
  icon: z.string().optional(),
  color: z
    .string()
    .regex(/^#[0-9a-f]{6}$/i, 'color must be #rrggbb')
    .optional(),
  /** Content folders that the agent may read and write; none means all of them. */
  spaces: z.array(z.string()).default([]),
  /** A trusted agent's changes apply at once, others wait for review. */
  trusted: z.boolean().default(false),
  /** A model reference. */
  model: z.string().optional(),
  skills: z.array(z.string()).default([]),
  budgetUsd: z.number().positive().optional(),
  monthlyBudgetUsd: z.number().positive().optional(),
  maxSteps: z.int().positive().optional(),
  timeoutMinutes: z.number().positive().optional(),
  routine: Routine.optional(),
  /** False: its routine does not run, and nobody can hand it work. */
  active: z.boolean().optional(),
  /** False turns off the memory tools and the memory in the prompt together. */
  memory: z.boolean().optional(),
  tools: PersonaTools.optional(),
  /** Ids of the agents it may hand work to. */
  collaborators: z.array(z.string()).optional(),
  connectors: z.record(ConnectorId, ConnectorGrantMode).optional(),
  /** The library entry it was added from. */
  library: z.string().optional(),
});
export type PersonaFrontmatter = z.infer<typeof PersonaFrontmatter>;

/** An agent as a template declares it, without an id. Its connectors are entries of the catalog, or names. */
export const AgentDefinition = PersonaFrontmatter.omit({ id: true }).extend({
  connectors: z.record(z.string(), ConnectorGrantMode).optional(),
});
export type AgentDefinition = z.infer<typeof AgentDefinition>;

export const Persona = PersonaFrontmatter.extend({
  name: z.string().min(1),
  instructions: z.string(),
  path: z.string(),
});
export type Persona = z.infer<typeof Persona>;
