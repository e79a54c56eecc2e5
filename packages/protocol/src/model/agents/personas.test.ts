/*
 * Checks which frontmatter an agent page may carry, which tool families are on, and the form of
 * new ids.
 */
import { expect, test } from 'vitest';

import { firstIssueSentence } from '../../util/problem.ts';
import { newAgentId } from './agent-ids.ts';
import { PersonaFrontmatter, TOOL_FAMILIES, toolFamilyOn } from './personas.ts';

// The expected sentences put the field's path before the schema's message, so a message that
// itself begins with "id" or "color" shows the word twice.
test.each([
  [{}, undefined],
  [{ color: '#A0b1C2' }, undefined],
  [{ id: undefined }, 'id is required'],
  [{ id: 'agt_Scout' }, 'id id must look like agt_<random>'],
  [{ id: 'agt_' }, 'id id must look like agt_<random>'],
  [{ color: '#abc' }, 'color color must be #rrggbb'],
  [{ maxSteps: 2.5 }, expect.any(String)],
  [{ maxSteps: 0 }, expect.any(String)],
  [{ budgetUsd: 0 }, expect.any(String)],
  [{ timeoutMinutes: -1 }, expect.any(String)],
  [{ connectors: { cnx_a: 'read' } }, undefined],
  [{ connectors: { mail: 'read' } }, expect.any(String)],
])('an agent page with %j has the problem %s', (fields, problem) => {
  // A row without an id keeps `agt_scout`, while `{ id: undefined }` overwrites it and so tests a
  // missing id.
  expect(firstIssueSentence(PersonaFrontmatter, { id: 'agt_scout', ...fields })).toEqual(problem);
});

test('an agent may do everything that its page does not switch off', () => {
  const agent = PersonaFrontmatter.parse({ id: 'agt_scout', tools: { webFetch: false } });
  expect(agent).toMatchObject({ spaces: [], trusted: false, skills: [] });
  // The four families without a switch count as on, since only an explicit false turns one off.
  expect(TOOL_FAMILIES.filter((family) => !toolFamilyOn(agent, family))).toEqual(['webFetch']);
  expect(TOOL_FAMILIES.every((family) => toolFamilyOn({}, family))).toBe(true);
});

test('new ids are random and of one length', () => {
  const ids = Array.from({ length: 200 }, newAgentId);
  expect(new Set(ids).size).toBe(200);
  expect(ids.every((id) => /^agt_[a-z0-9]{12}$/.test(id))).toBe(true);
});
