// An agent is a page in an agents folder: its frontmatter holds the settings, its body the instructions.
import { pageBasename, type EngineHandlers } from '@corvelane/protocol';
import { newAgentId } from '@corvelane/protocol/model/agents/agent-ids';
import {
  PersonaFrontmatter,
  Routine,
  TOOL_FAMILIES,
  toolFamilyOn,
  type Persona,
  type PersonaTools,
} from '@corvelane/protocol/model/agents/personas';
import type { Frontmatter } from '@corvelane/storage';
import { isMapping, readBlock, splitPage, writePage } from '@corvelane/storage/frontmatter';

interface AgentPage {
  settings: Frontmatter;
  instructions: string;
}

/** Null for a page whose frontmatter cannot be read, so that nothing is ever written in its place. */
function readAgentPage(markdown: string): AgentPage | null {
  const { matter, content } = splitPage(markdown);
  try {
    const settings = readBlock(matter) ?? {};
    return isMapping(settings) ? { settings, instructions: content.trim() } : null;
  } catch {
    return null;
  }
}

/** Null for a page that is no agent. */
export function parsePersona(path: string, markdown: string): Persona | null {
  const page = readAgentPage(markdown);
  const checked = PersonaFrontmatter.safeParse(page?.settings);
  if (!page || !checked.success) return null;
  return { ...checked.data, name: pageBasename(path), instructions: page.instructions, path };
}

/**
 * The page with an id, or null when it has one or cannot be read. A blank page gets none: its text may still be on its
 * way from another device, with an id of its own.
 */
export function withFreshId(markdown: string): string | null {
  if (markdown.trim() === '') return null;
  const page = readAgentPage(markdown);
  if (!page || 'id' in page.settings) return null;
  return writePage({ id: newAgentId(), ...page.settings }, `${page.instructions}\n`);
}

export type AgentPatch = Parameters<EngineHandlers['agent.update']>[0]['patch'];

const unlessEmpty = <T extends object>(value: T | undefined): T | null | undefined =>
  value && (Object.keys(value).length > 0 ? value : null);
const unlessOn = (value: boolean | undefined): boolean | null | undefined => (value === true ? null : value);

function switchedOff(tools: PersonaTools): PersonaTools | null {
  const off = TOOL_FAMILIES.filter((family) => !toolFamilyOn({ tools }, family));
  return off.length > 0 ? Object.fromEntries(off.map((family) => [family, false])) : null;
}

/** That the cloud runs a routine, which a new schedule must not undo. */
function cloudMarkOf(routine: unknown): Pick<Routine, 'cloud'> {
  return Routine.safeParse(routine).data?.cloud ? { cloud: true } : {};
}

/** What a patch makes of single keys: null takes one off the page, undefined leaves it. */
function entriesOf(patch: AgentPatch, settings: Frontmatter): Frontmatter {
  const { instructions: _, ...plain } = patch;
  return {
    ...plain,
    active: unlessOn(patch.active),
    memory: unlessOn(patch.memory),
    tools: patch.tools && switchedOff(patch.tools),
    collaborators: unlessEmpty(patch.collaborators),
    connectors: unlessEmpty(patch.connectors),
    model: patch.model === '' ? null : patch.model,
    routine: patch.routine && { ...patch.routine, ...cloudMarkOf(settings['routine']) },
  };
}

export function updatePersonaMarkdown(markdown: string, patch: AgentPatch): string {
  const page = readAgentPage(markdown);
  if (!page) throw new Error('the frontmatter of this agent page cannot be read; fix it in the editor first');
  const settings = { ...page.settings };
  for (const [key, value] of Object.entries(entriesOf(patch, page.settings))) {
    if (value === undefined) continue;
    if (value === null) delete settings[key];
    else settings[key] = value;
  }
  return writePage(settings, patch.instructions ?? page.instructions);
}

/** Notes on an agent's page whether the cloud runs its routine. A page without a routine stays as it is. */
export function setRoutineCloud(markdown: string, cloud: boolean): string {
  const page = readAgentPage(markdown);
  const routine = page?.settings['routine'];
  if (!page || !isMapping(routine) || !Routine.safeParse(routine).success) return markdown;
  const { cloud: _, ...kept } = routine;
  return writePage({ ...page.settings, routine: cloud ? { ...kept, cloud } : kept }, page.instructions);
}
