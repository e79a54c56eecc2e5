import { strictRecord, z } from '@corvelane/protocol/util/schema';

const MAX_FOLDED_PAGES = 200;
const MAX_FOLDS_PER_PAGE = 500;

const fields = {
  /** The folded lines of each page. */
  editorFolds: z
    .record(z.string().min(1), z.array(z.int().positive()).max(MAX_FOLDS_PER_PAGE))
    .refine((folds) => Object.keys(folds).length <= MAX_FOLDED_PAGES, {
      message: `at most ${MAX_FOLDED_PAGES} pages may carry folds`,
    }),
  /** The folders that are closed in the file tree; null before there were any. */
  closedFolders: z.array(z.string().min(1)).nullable(),
  /** The agents whose notice about running in the cloud the person has accepted. */
  cloudNoticeSeen: z.array(z.string().min(1)),
  /** For each canvas, what was drawn and is not known to have reached its file. */
  unsavedDrawings: z.record(z.string().min(1), z.string()),
  /** Hosts approved or taken back while nobody knew what the account holds, by cloud workspace and host. */
  untoldHosts: z.record(z.string().min(1), z.boolean()),
};

/** What this device remembers of one workspace and must not travel with it. */
export const WorkspaceStateV1 = strictRecord({
  v: z.literal(1),
  editorFolds: fields.editorFolds.default({}),
  closedFolders: fields.closedFolders.default(null),
  cloudNoticeSeen: fields.cloudNoticeSeen.default([]),
  unsavedDrawings: fields.unsavedDrawings.default({}),
  untoldHosts: fields.untoldHosts.default({}),
});
export type WorkspaceStateV1 = z.infer<typeof WorkspaceStateV1>;

/** Replaces whole fields. */
export const WorkspaceStatePatch = strictRecord(fields).partial();
export type WorkspaceStatePatch = z.infer<typeof WorkspaceStatePatch>;

export const emptyWorkspaceState = (): WorkspaceStateV1 => ({
  v: 1,
  editorFolds: {},
  closedFolders: null,
  cloudNoticeSeen: [],
  unsavedDrawings: {},
  untoldHosts: {},
});
