/*
 * Writes three skills into the workspace and two more into a folder outside it, whose path it
 * returns. `skill` builds the text of a `SKILL.md` from a name, a description and a body, and the
 * local `write` makes the folders on the way. One folder name, `compare-offers`, occurs in both
 * places with different text, so a test can bring in a skill whose name is taken.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ChatApp } from './chat-app.ts';

/**
 * Has to stand above `FILES`, which reads it while the module loads; a `const` further down would
 * throw there.
 */
const COMPARE = `Use this when somebody has to choose between offers.

1. Ask for a third offer when there are only two.
2. Fill the sheet: price for 500 pieces, delivery, who pays when it breaks.
3. Name the best in the first line, then say what speaks against it.

Never leave out an offer because it came late.
`;

/**
 * Keys are paths below `Team/Skills`, and the first part is the folder of the skill. `skill` can
 * be called here although it is declared later, because function declarations are hoisted.
 */
const FILES: Readonly<Record<string, string>> = {
  'compare-offers/SKILL.md': skill('Compare offers', 'Puts three offers side by side and names the best.', COMPARE),
  'compare-offers/Offer sheet.csv': 'Maker,Price\nBrno,11.20\n',
  'compare-offers/How we weigh.md': 'Delivery first, then price.\n',
  'meeting-notes/SKILL.md': skill('Meeting notes', 'Turns raw notes into decisions, owners and dates.', 'Be brief.\n'),
  'house-style/SKILL.md': skill(
    'House style',
    'How we write to customers: short, warm, no exclamation marks.',
    'Be warm.\n',
  ),
};

function skill(name: string, description: string, body: string): string {
  // The quotes around the description let it hold a colon and a space, as in `How we write to
  // customers: short`, which plain YAML would refuse. Nothing is escaped, so a description must
  // not contain a double quote, nor a name a colon followed by a space.
  return `---\nname: ${name}\ndescription: "${description}"\n---\n${body}`;
}

/** Three skills as a small team has them, and a folder elsewhere that holds two more. */
export function giveSampleSkills({ workspace }: Pick<ChatApp, 'workspace'>): string {
  const elsewhere = join(workspace, '../Downloads/skills');
  const write = (path: string, text: string): void => {
    // `recursive` makes missing parents and accepts a folder that exists, which matters for the
    // second and third file of the same skill.
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  };
  for (const [path, text] of Object.entries(FILES)) write(join(workspace, 'Team/Skills', path), text);
  const grilling =
    'Use this before a plan costs money. Ask one question at a time and wait for the answer.\n\n## How to ask\n1. Start with the part that everything else rests on.\n2. When an answer holds a “usually” or a “should”, ask about that word.\n\nSee [questions.md](questions.md) for the ones that nearly always help.\n';
  write(
    join(elsewhere, 'grilling/SKILL.md'),
    skill('Grilling', 'Questions your plan until nothing is left.', grilling),
  );
  // The skill text above links to this file by its bare name, so both must stay in one folder.
  write(join(elsewhere, 'grilling/questions.md'), 'What if it rains?\n');
  write(
    join(elsewhere, 'compare-offers/SKILL.md'),
    skill('Compare offers', 'Compares offers by price and risk.', 'Weigh.'),
  );
  return elsewhere;
}
