import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { stdioCommandHash } from '@corvelane/protocol/model/connectors/command-hash';
import { expect, test } from 'vitest';
import { startModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import { everythingServer } from '../../../../e2e/stand-ins/reference-servers.ts';
import { noSecrets, startEngine } from '../../test/running-engine.ts';

const KEY = 'sesame-open-1';

test('an agent uses a program once the person allowed it, and its key is nowhere to be read', async () => {
  const models = await startModelServer();
  const engine = startEngine();
  const { ask } = await engine.window();
  const tell = (more: object): void =>
    engine.child.post({
      ...noSecrets,
      type: 'secrets',
      providerKeys: { openai: 'key-1' },
      providerBaseUrls: { openai: models.baseUrl },
      ...more,
    });
  const talk = async (prompt: string) =>
    (await ask['agent.run']({ agentId: ASSISTANT_ID, prompt, modelRef: 'openai:gpt-6-luna' })).run;

  try {
    const args = [everythingServer, 'stdio'];
    const { ids, extractedSecrets } = await ask['connector.create']({
      pastedConfig: JSON.stringify({ mcpServers: { Shed: { command: 'node', args, env: { TOKEN: KEY } } } }),
    });
    const id = ids[0]!;
    // Filed under `id:name`, the same form in which shellSecrets looks a secret up.
    expect(extractedSecrets).toEqual({ [`${id}:TOKEN`]: KEY });
    tell({ connectorSecrets: extractedSecrets });
    await talk('Add them up');
    // The run itself does not fail: the refusal is passed on to the model inside its request.
    expect(JSON.stringify(models.asked[0]!.body)).toContain('You did not approve running Shed on this computer');

    // In single quotes `${TOKEN}` is literal text, so the hash is made over the placeholder and
    // does not depend on the key.
    const commandHash = stdioCommandHash('node', args, { TOKEN: '${TOKEN}' });
    tell({ connectorSecrets: extractedSecrets, consentedCommands: [{ connectorId: id, commandHash }] });
    expect(await ask['connector.test']({ id })).toMatchObject({ ok: true });
    models.reply({ calls: [{ name: 'shed__get-env', id: 'call_1', input: {} }] }, { text: 'Done.' });
    const { threadId } = await talk('What is around you?');
    expect(models.asked.at(-1)!.lastText).toContain('"TOKEN": "${TOKEN}"');

    const { messages } = await ask['thread.get']({ id: threadId });
    const files = readdirSync(engine.root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
    // latin1 turns each byte into one character, so binary files can be searched for the key as
    // well.
    const onDisk = files.map((file) => readFileSync(join(file.parentPath, file.name), 'latin1'));
    expect(JSON.stringify([messages, engine.lines, engine.notices, models.asked, onDisk])).not.toContain(KEY);
  } finally {
    engine.child.post({ type: 'shutdown' });
    await engine.child.ended;
    await models.close();
  }
});
