import { record, z, type SkillSearchResult } from '@corvelane/protocol';
import { download } from '@corvelane/storage';

const SEARCH_LIMIT = 20;
const GITHUB_REPOSITORY = /^[\w.-]+\/[\w.-]+$/;

const Answer = record({
  skills: z.array(record({ source: z.string(), skillId: z.string(), installs: z.number() })),
});

/** Asks the public directory of skills, which is found at the given address. */
export async function searchSkills(directory: string, query: string): Promise<SkillSearchResult[]> {
  const address = new URL('/api/search', directory);
  address.search = new URLSearchParams({ q: query, limit: `${SEARCH_LIMIT}` }).toString();
  const { skills } = Answer.parse(JSON.parse(Buffer.from(await download(address.href)).toString('utf8')));
  return skills
    .filter(({ source }) => GITHUB_REPOSITORY.test(source))
    .map(({ source, skillId: key, installs }) => ({ source: `${source}@${key}`, key, repository: source, installs }));
}
