import { record, z } from '../util/schema.ts';

const Headers = z.record(z.string(), z.string());

/** The request that an HTML artifact sends to the network through the engine. */
export const ArtifactFetchInit = record({
  method: z.string().optional(),
  headers: Headers.optional(),
  body: z.string().optional(),
});
export type ArtifactFetchInit = z.infer<typeof ArtifactFetchInit>;

export const ArtifactFetchResult = record({
  ok: z.boolean(),
  status: z.number(),
  statusText: z.string(),
  headers: Headers,
  url: z.string(),
  bodyText: z.string(),
});
export type ArtifactFetchResult = z.infer<typeof ArtifactFetchResult>;
