import type { RegistrationTerms } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { type AgentSources, cloudGaps, termsLines } from './cloud-work.ts';

const sources = (model: string, more: Partial<AgentSources> = {}): AgentSources => ({
  model: { ref: model, label: 'The model' },
  connectors: [],
  skills: [],
  providers: ['anthropic'],
  ...more,
});
const ada = { name: 'Ada', skills: ['letters', 'charts'] };

test.each([
  ['', []],
  ['corvelane:auto', []],
  ['anthropic:opus', []],
  ['openai:large', ["The model runs through a key on this device. In the cloud, Ada uses Corvelane AI's Auto model."]],
  [
    'claude-agent:opus',
    ["The model is an external agent on this device. In the cloud, Ada uses Corvelane AI's Auto model."],
  ],
])('what an agent on the model "%s" would lack', (model, expected) =>
  expect(cloudGaps(ada, sources(model))).toEqual(expected),
);

test('only what the agent has and the cloud has not is named', () => {
  const connectors = [
    { name: 'Files', deviceOnly: true },
    { name: 'Mail', deviceOnly: false },
  ];
  const skills = [
    { key: 'letters', name: 'Letters' },
    { key: 'charts', name: 'Charts', pluginId: 'drawing' },
    { key: 'maps', name: 'Maps', pluginId: 'drawing' },
  ];
  expect(cloudGaps(ada, sources('', { connectors, skills }))).toEqual([
    'Files works on this device only.',
    'The Charts skill comes from a plugin and works on this device only.',
  ]);
});

const terms = (provider: RegistrationTerms['provider'], agentTrusted: boolean | null = true) =>
  ({ provider, agentTrusted }) as RegistrationTerms;

test.each([
  [[terms('openai')], 'Runs on your OpenAI key.', 'Writes without asking for your review.'],
  [[terms(null, false)], 'Runs on Corvelane AI.', 'Its changes wait for your review.'],
  [[terms(null, null)], 'Runs on Corvelane AI.', undefined],
  [[terms('google'), terms('google')], 'Runs on your Google key.', undefined],
  [[terms('google'), terms('openai')], 'Runs on Corvelane AI.', undefined],
])('the terms say who pays and who looks', (all, payer, review) => {
  const [first, , third] = termsLines(all);
  expect([first, third]).toEqual([payer, review]);
});
