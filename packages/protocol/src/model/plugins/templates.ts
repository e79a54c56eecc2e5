// A template is a folder bundle that installs agents, skills, tasks, connectors and pages, and starts a first run.
import { record, strictRecord, z } from '../../util/schema.ts';
import { TemplateId, FirstRun, TemplateVersion, TemplateGrant } from './installed-templates.ts';

/** The gallery's sections, in the order in which it shows them. */
export const TemplateCategory = z.enum([
  'first-week',
  'sales',
  'marketing',
  'product-and-engineering',
  'content-and-media',
  'operations-and-finance',
  'leadership',
  'life-and-learning',
]);
export type TemplateCategory = z.infer<typeof TemplateCategory>;

export const TEMPLATE_CATEGORY_LABELS: Readonly<Record<TemplateCategory, string>> = {
  'first-week': 'First week',
  sales: 'Sales',
  marketing: 'Marketing',
  'product-and-engineering': 'Product and engineering',
  'content-and-media': 'Content and media',
  'operations-and-finance': 'Operations and finance',
  leadership: 'Leadership',
  'life-and-learning': 'Life and learning',
};

/** Whether a template installs into a folder that the person names, or at the top of the workspace. */
export const TemplateDestination = z.enum(['folder', 'root']);
export type TemplateDestination = z.infer<typeof TemplateDestination>;
const Answer = z.union([z.string(), z.array(z.string())]);

/** A question asked at install; the answer fills the placeholder that carries its key. */
export const TemplateAsk = strictRecord({
  key: z.string().regex(/^[a-z][A-Za-z0-9]*$/, 'must be letters and digits, starting with a lowercase letter'),
  label: z.string().min(1),
  help: z.string().default(''),
  kind: z.enum(['text', 'list', 'folder']),
  default: Answer.optional(),
});
export type TemplateAsk = z.infer<typeof TemplateAsk>;

/** The "template.json" in a bundle's root. */
export const TemplateManifest = strictRecord({
  formatVersion: z.literal(1),
  id: TemplateId,
  name: z.string().min(1),
  version: TemplateVersion,
  summary: z.string().min(1).max(80),
  category: TemplateCategory,
  icon: z.string().optional(),
  tags: z.array(z.string()).default([]),
  destination: TemplateDestination,
  /** Ids of built-in catalog connectors that the template's agents need. */
  needs: z.array(z.string()).default([]),
  recommends: record({
    plugins: z.array(z.string()).default([]),
    themes: z.array(z.string()).default([]),
  }).prefault({}),
  asks: z.array(TemplateAsk).default([]),
  /** A promise of the format: the install preview lists every schedule that the template switches on. */
  schedules: z.literal('shown'),
  firstRun: record({ agent: z.string().min(1), message: z.string().min(1) }),
  /** The template's main HTML artifact, relative to the destination. */
  artifact: z.string().optional(),
  cover: z.string().optional(),
  author: z.string().min(1),
});
export type TemplateManifest = z.infer<typeof TemplateManifest>;

export const TemplateReadme = strictRecord({
  headline: z.string(),
  story: z.array(z.string()),
  steps: z.array(strictRecord({ lead: z.string(), rest: z.string() })),
});
export type TemplateReadme = z.infer<typeof TemplateReadme>;

export const TemplateIndexAgent = strictRecord({
  name: z.string(),
  role: z.string(),
  scheduleLabel: z.string(),
  icon: z.string().optional(),
  color: z.string().optional(),
});
export type TemplateIndexAgent = z.infer<typeof TemplateIndexAgent>;

const Count = z.int().min(0);

/** One template as the catalog shows it. */
export const TemplateIndexEntry = TemplateManifest.pick({
  id: true,
  name: true,
  version: true,
  summary: true,
  category: true,
  tags: true,
  needs: true,
  icon: true,
  asks: true,
  recommends: true,
  destination: true,
}).extend({
  headline: z.string(),
  screenshots: z.array(z.string()),
  agents: z.array(TemplateIndexAgent),
  counts: strictRecord({ pages: Count, agents: Count, skills: Count, tasks: Count, artifacts: Count }),
  /** What follows "/api/templates/" in the address of the bundle's archive. */
  archive: z.string(),
  cover: z.string().optional(),
  readme: TemplateReadme,
  /** Every path of the bundle's content, relative to the destination. */
  pages: z.array(z.string()),
  skills: z.array(strictRecord({ key: z.string(), name: z.string(), description: z.string() })),
  tasks: z.array(strictRecord({ name: z.string(), scheduleLabel: z.string() })),
  taskTemplates: z.array(z.string()),
  artifact: z.string().nullable(),
  firstRunAgent: z.string(),
});
export type TemplateIndexEntry = z.infer<typeof TemplateIndexEntry>;

/** The catalog that the cloud service publishes. */
export const TemplateIndex = strictRecord({
  formatVersion: z.literal(1),
  builtAt: z.string(),
  featured: z.array(TemplateId).length(6),
  templates: z.array(TemplateIndexEntry),
});
export type TemplateIndex = z.infer<typeof TemplateIndex>;

export const TemplateWriteKind = z.enum([
  'folder',
  'page',
  'file',
  'artifact',
  'skill',
  'connector',
  'taskTemplate',
  'task',
  'agent',
]);
export type TemplateWriteKind = z.infer<typeof TemplateWriteKind>;

/** "keeps": an item of that name is already there and stays untouched. */
export const TemplateWriteOutcome = z.enum(['new', 'renamed', 'keeps']);
export type TemplateWriteOutcome = z.infer<typeof TemplateWriteOutcome>;

export const TemplateWrite = strictRecord({
  kind: TemplateWriteKind,
  /** A workspace path; for skills, tasks and agents their key or name. */
  target: z.string(),
  outcome: TemplateWriteOutcome,
  /** The name under which the item is installed when it is not the wanted one. */
  as: z.string().optional(),
});
export type TemplateWrite = z.infer<typeof TemplateWrite>;

export const TemplateSchedule = strictRecord({
  kind: z.enum(['agent', 'task']),
  name: z.string(),
  scheduleLabel: z.string(),
});
export type TemplateSchedule = z.infer<typeof TemplateSchedule>;

export const TemplateInstallPreview = strictRecord({
  previewId: z.string(),
  template: TemplateManifest.pick({ id: true, name: true, version: true }).extend({
    /** The chosen folder's name, or nothing for a root install. */
    destination: z.string(),
  }),
  writes: z.array(TemplateWrite),
  schedules: z.array(TemplateSchedule),
  needs: z.array(z.string()),
  grants: z.array(TemplateGrant),
  /** What its agents, artifacts and connectors may do from then on, one sentence for each. */
  allows: z.array(z.string()),
});
export type TemplateInstallPreview = z.infer<typeof TemplateInstallPreview>;

export const TemplateInstallResult = strictRecord({
  written: z.array(TemplateWrite),
  firstRun: FirstRun.optional(),
  error: z.string().optional(),
  firstRunFailed: z.literal(true).optional(),
});
export type TemplateInstallResult = z.infer<typeof TemplateInstallResult>;

export const TemplateSource = z.discriminatedUnion('kind', [
  strictRecord({ kind: z.literal('catalog'), id: TemplateId }),
  strictRecord({ kind: z.literal('local'), path: z.string().min(1) }),
]);
export type TemplateSource = z.infer<typeof TemplateSource>;

/** What the person chose for an install. */
export const TemplateSettings = strictRecord({
  destination: z.string(),
  asks: z.record(z.string(), Answer),
});
export type TemplateSettings = z.infer<typeof TemplateSettings>;

export const START_HERE_PAGE = 'Start here.md';
export const startHerePath = (destination: string): string =>
  destination ? `${destination}/${START_HERE_PAGE}` : START_HERE_PAGE;
