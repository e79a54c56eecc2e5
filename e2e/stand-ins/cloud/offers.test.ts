// What the cloud gives beside workspaces: templates, models, shared settings and scenes.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import { afterEach, expect, it, onTestFinished } from 'vitest';
import { newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import { TemplateIndex } from '@corvelane/protocol/model/plugins/templates';
import { writeSampleTemplates } from '../../sample-templates.ts';
import { startModelServer } from '../model-server.ts';
import { askOf } from './ask.ts';
import { startCloud, type StandInCloud } from './cloud.ts';

/**
 * Each test must start its own cloud and assign it here, because the hook below closes whatever
 * this holds.
 */
let cloud: StandInCloud;
afterEach(() => cloud.close());

it('publishes the templates of a folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'templates-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeSampleTemplates(folder);
  cloud = await startCloud({ templates: folder });
  const at = `${cloud.address}/api/templates`;
  const index = TemplateIndex.parse(await (await fetch(at)).json());
  expect(index.templates[0]).toMatchObject({ name: 'Fair season', cover: 'fair-season-1.2.0.png' });
  const watch = index.templates.find(({ id }) => id === 'supplier-watch')!;
  expect(watch).toMatchObject({
    agents: [{ name: 'Buyer', scheduleLabel: 'Every Monday at 08:00' }],
    counts: { pages: 4, artifacts: 1, tasks: 2 },
    readme: { steps: [{ lead: 'You name your parts.' }, {}, {}] },
  });
  // The index names archive and cover by file name alone: the archive lies directly under the
  // templates address, the cover under its images folder.
  const archive = unzipSync(new Uint8Array(await (await fetch(`${at}/${watch.archive}`)).arrayBuffer()));
  expect(Object.keys(archive)).toContain('Team/Agents/Buyer.md');
  expect((await fetch(`${at}/images/${watch.cover}`)).headers.get('content-type')).toBe('image/png');
});

it('passes questions of signed-in devices on to a model', async () => {
  const models = await startModelServer({ replies: [{ text: 'Hello' }] });
  onTestFinished(() => models.close());
  cloud = await startCloud({ models: models.baseUrl });
  const question = { model: 'auto', messages: [{ role: 'user', content: 'Hi' }] };
  const ask = askOf(cloud);
  // Overrides the cookie so that the gateway finds no session. The same question without the
  // override gets through.
  expect((await ask('POST /v1/chat/completions', question, { cookie: '' })).status).toBe(401);
  const { body } = await ask('POST /v1/chat/completions', question);
  expect(body.choices[0].message.content).toBe('Hello');
  // The refused call never reached the model server, so the first request it saw is the signed-in
  // one. Its cookie must have been dropped on the way, as it belongs between device and gateway.
  expect(models.asked[0]!.headers.cookie).toBeUndefined();
});

it('merges scenes element by element, and takes offered settings only where there are none', async () => {
  cloud = await startCloud();
  const ask = askOf(cloud);
  const scene = JSON.stringify({ type: 'excalidraw', version: 2, elements: [], appState: {}, files: {} });
  const workspace = await cloud.workspace({ content: { 'Data/a.excalidraw': scene } });
  const canvas = [...workspace.state.resources.values()].find(({ kind }) => kind === 'canvas')!;
  // Both numbers matter to the merge: version decides first, and versionNonce breaks a tie.
  const element = (id: string, version: number, versionNonce = 1) => ({ id, type: 'line', version, versionNonce });
  const writer = { actor: { kind: 'user', id: 'mara' } };
  const save = async (contentEpoch: number, ...elements: object[]) =>
    (await ask(`PUT /api/resources/${canvas.id}/canvas`, { version: 1, contentEpoch, elements, writer })).body;
  // Sets the state to merge against: a at version 2, b at version 1 with nonce 5.
  await save(1, element('a', 2), element('b', 1, 5));
  // For a, version 1 loses to the stored 2. For b the versions are equal, so the lower nonce wins
  // and 4 replaces 5. A save that simply overwrote would bring a back to version 1.
  expect((await save(1, element('a', 1), element('b', 1, 4))).elements).toMatchObject([
    element('a', 2),
    element('b', 1, 4),
  ]);
  // The canvas is still at epoch 1, so a save that names another epoch is refused instead of
  // merged.
  expect((await save(2)).code).toBe('epoch_changed');

  const at = `/api/workspaces/${workspace.id}/settings`;
  // Each offer carries a fresh command id, so the second one below counts as a command of its own
  // and not as a repeat of the first.
  const offer = (attachmentPath: string, who = cloud.mara) => {
    const filesAndLinks = { attachmentLocation: 'folder', attachmentPath };
    const commandId = newCommandId();
    return ask(`PATCH ${at}`, { version: 1, commandId, changes: { filesAndLinks }, offered: true }, who);
  };
  expect((await offer('Jonas', cloud.jonas)).body.code).toBe('permission_denied');
  await offer('First');
  await offer('Second');
  // First must survive the second offer, and its source shows that it was stored for the
  // workspace.
  expect((await ask(`GET ${at}`)).body.filesAndLinks).toMatchObject({
    value: { attachmentPath: 'First' },
    source: 'workspace',
  });
});
