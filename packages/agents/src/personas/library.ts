// The ready-made agents that ship with the application. Each is a Markdown file: what it is, and its instructions.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPagePath, strictRecord, z } from '@corvelane/protocol';
import { newAgentId } from '@corvelane/protocol/model/agents/agent-ids';
import { LibrarySection, type LibraryAgent } from '@corvelane/protocol/model/agents/library-agents';
import { PersonaTools, toolFamilyOn } from '@corvelane/protocol/model/agents/personas';
import { readFrontmatter, writePage } from '@corvelane/storage';

const filled = z.string().min(1);

/** What an agent needs to find in the workspace: a folder, written with "/" at its end, or a page. */
const Seed = z.union([
  z.string().regex(/[^/]\/$/, 'a folder must end in "/"'),
  strictRecord({ path: filled.refine(isPagePath, 'must be a page'), markdown: filled }),
]);
export type Seed = z.infer<typeof Seed>;

const isBoth = ({ schedule, scheduledRun }: { schedule?: unknown; scheduledRun?: unknown }): boolean =>
  (schedule === undefined) === (scheduledRun === undefined);

export const LibraryFile = strictRecord({
  name: filled,
  section: LibrarySection,
  role: filled,
  description: filled,
  icon: filled,
  color: z.string().regex(/^#[0-9a-f]{6}$/i, 'color must be #rrggbb'),
  schedule: z.string().optional(),
  /** What the agent does on its schedule, in one sentence. */
  scheduledRun: filled.optional(),
  spaces: z.array(z.string()).default([]),
  tools: PersonaTools.optional(),
  creates: z.array(Seed).default([]),
}).refine(isBoth, 'schedule and scheduledRun come together');
export type LibraryFile = z.infer<typeof LibraryFile>;

export type SeedToCreate = { kind: 'folder'; path: string } | { kind: 'page'; path: string; markdown: string };

interface LibraryEntry {
  readonly listing: Omit<LibraryAgent, 'creates'>;
  readonly tools?: PersonaTools;
  readonly creates: readonly SeedToCreate[];
  readonly instructions: string;
}

/** Fails for a file that breaks the rules above. */
export function parseLibraryEntry(slug: string, markdown: string): LibraryEntry {
  const { data, content } = readFrontmatter(markdown);
  const { tools, creates, ...listing } = LibraryFile.parse(data);
  const web = toolFamilyOn({ tools }, 'webSearch') || toolFamilyOn({ tools }, 'webFetch');
  return {
    listing: { ...listing, slug, web },
    ...(tools && { tools }),
    creates: creates.map((seed) =>
      typeof seed === 'string' ? { kind: 'folder', path: seed.slice(0, -1) } : { kind: 'page', ...seed },
    ),
    instructions: content.trim(),
  };
}

/** In the order in which the library shows them. */
const SLUGS = `
  librarian note-synthesizer reviewer citation-keeper
  morning-brief researcher research-lead lit-reviewer teaching-assistant
  writing-coach copywriter content-marketer social-media seo growth-marketer
  digest meeting-clerk product-manager sales customer-success data-analyst finance-lead people-ops ux-designer
  planner habit-tracker meal-planner budget-keeper tinkerer
`
  .trim()
  .split(/\s+/);

const readEntry = (slug: string): LibraryEntry =>
  parseLibraryEntry(slug, readFileSync(join(import.meta.dirname, 'library', `${slug}.md`), 'utf8'));

export const AGENT_LIBRARY: readonly LibraryEntry[] = SLUGS.map(readEntry);

/** The page of a new agent. Its name is that of the file it is written to. */
export function renderLibraryAgentPage({ listing, tools, instructions }: LibraryEntry, schedule?: string): string {
  const { slug, role, icon, color, spaces } = listing;
  const settings = { id: newAgentId(), library: slug, role, icon, color, spaces, trusted: false, skills: [] };
  return writePage(
    { ...settings, ...(schedule && { routine: { schedule } }), ...(tools && { tools }) },
    `${instructions}\n`,
  );
}
