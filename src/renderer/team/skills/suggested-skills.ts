/** The public directory that the engine searches, as people know it. */
export const SKILLS_DIRECTORY_NAME = 'skills.sh';

interface SuggestedSkill {
  /** What the import accepts: the repository, "@" and the key. */
  readonly source: string;
  readonly key: string;
  readonly repository: string;
  readonly description: string;
}

const from = (repository: string, key: string, description: string): SuggestedSkill => ({
  source: `${repository}@${key}`,
  key,
  repository,
  description,
});

const SUGGESTED_SKILLS: readonly SuggestedSkill[] = [
  from('mattpocock/skills', 'grilling', 'Questions your plan until nothing is left assumed.'),
  from(
    'anthropics/skills',
    'doc-coauthoring',
    'Writes a document with you: gathers context, drafts each section, then tests it on a fresh reader.',
  ),
  from('anthropics/skills', 'internal-comms', 'Status reports, team updates, newsletters and FAQ answers.'),
  from('blader/humanizer', 'humanizer', 'Rewrites text that sounds like AI wrote it, without changing what it says.'),
  from('anthropics/skills', 'frontend-design', 'Gives an artifact a look of its own: type, colour and layout.'),
  from('coreyhaines31/marketingskills', 'copywriting', 'Copy for a homepage, a landing page or a pricing page.'),
];

/** Those that nobody has installed yet, from wherever. */
export const suggestedBeside = (skills: readonly { key: string }[]): SuggestedSkill[] =>
  SUGGESTED_SKILLS.filter(({ key }) => !skills.some((skill) => skill.key === key));
