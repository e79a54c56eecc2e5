/*
 * Queries a directory of skills over HTTP, checks the shape of the answer, and turns each hit into
 * a source text of the form "owner/repo@skill".
 */
import { record, z, type SkillSearchResult } from '@corvelane/protocol';
import { download } from '@corvelane/storage';

const SEARCH_LIMIT = 20;
/**
 * Exactly one slash between two plain names, so "ada/skills" passes and a full URL does not. Hits
 * that fail are dropped silently.
 */
const GITHUB_REPOSITORY = /^[\w.-]+\/[\w.-]+$/;

const Answer = record({
  skills: z.array(record({ source: z.string(), skillId: z.string(), installs: z.number() })),
});
type Answer = z.infer<typeof Answer>;

/** Asks the public directory of skills, which is found at the given address. */
export async function searchSkills(directory: string, query: string): Promise<SkillSearchResult[]> {
  // The leading slash replaces any path that `directory` has.
  const address = new URL('/api/search', directory);
  address.search = new URLSearchParams({ q: query, limit: `${SEARCH_LIMIT}` }).toString();
  const { skills } = parseAnswer(await download(address.href));
  return skills
    .filter(({ source }) => GITHUB_REPOSITORY.test(source))
    .map(({ source, skillId: key, installs }) => ({ source: `${source}@${key}`, key, repository: source, installs }));
}

function parseAnswer(bytes: Uint8Array): Answer {
  try {
    return Answer.parse(JSON.parse(Buffer.from(bytes).toString('utf8')));
  } catch (error) {
    // Bad JSON and a wrong shape end in the same message, with the original error kept as the
    // cause. Download errors do not pass through here.
    throw new Error('The skills directory answered in a form that cannot be read.', { cause: error });
  }
}
