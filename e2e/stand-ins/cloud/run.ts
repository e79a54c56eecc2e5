// "npm run cloud": the stand-in at the addresses that an application in development asks by itself.
import { cpSync, globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { errorCode } from '@corvelane/protocol';
import { writeSampleTemplates } from '../../sample-templates.ts';
import { writeSampleWorkspace } from '../../sample-workspace.ts';
import { startModelServer, type Reply } from '../model-server.ts';
import { startCloud } from './cloud.ts';

/**
 * Fills a temporary folder with a sample workspace and templates, starts a model server and then
 * the cloud that uses it, adds two workspaces, and prints how to work with them. The steps depend
 * on each other: the cloud needs the address of the model server, and the workspaces need the
 * running cloud. Everything lasts until a signal stops the process. An unknown option makes
 * parseArgs throw before anything is created.
 */
const { values } = parseArgs({
  options: {
    replies: { type: 'string' },
    templates: { type: 'string' },
    api: { type: 'string' },
    site: { type: 'string' },
  },
});

/**
 * A new folder for each start, so nothing carries over from an earlier one.
 */
const folder = mkdtempSync(join(tmpdir(), 'cloud-'));
const sample = join(folder, 'workspace');
writeSampleWorkspace(sample);
/**
 * The paths are relative to the sample, such as "Data/Notes/Monday.md", and the files are read as
 * bytes.
 */
const content = Object.fromEntries(
  globSync('Data/**/*.*', { cwd: sample }).map((path) => [path, readFileSync(join(sample, path))]),
);
writeSampleTemplates(join(folder, 'templates'));
// Copied after the samples and into the same folder, so a file of ours replaces a sample at the
// same path.
cpSync(join(import.meta.dirname, '../../../templates'), join(folder, 'templates'), { recursive: true });

/**
 * Replies are read once, at the start; a later change to the file has no effect until the next
 * start.
 */
const models = await startModelServer({
  replies: values.replies ? (JSON.parse(readFileSync(values.replies, 'utf8')) as Reply[]) : [],
  models: ['auto', 'claude-sonnet-5-5', 'gpt-6-luna'].map((id) => ({ id })),
});
const cloud = await startCloud({
  port: Number(values.api ?? 4000),
  sitePort: Number(values.site ?? 4200),
  models: models.baseUrl,
  templates: values.templates ?? join(folder, 'templates'),
}).catch((error: unknown) => {
  const isTaken = errorCode(error) === 'EADDRINUSE';
  console.error(isTaken ? 'Its address is taken: is a stand-in cloud running already?' : error);
  // The signal handlers below are not yet in place, so a failed start has to remove the folder
  // itself. The exit also ends the model server, which is already running.
  rmSync(folder, { recursive: true });
  process.exit(1);
});
await cloud.workspace({ name: 'Acme', content });
await cloud.workspace({
  name: 'Fair team',
  roles: { mara: 'viewer', jonas: 'admin' },
  content: { 'Data/Stand.md': 'B4' },
});

console.log(`The stand-in cloud is at ${cloud.address}, its account site at ${cloud.site}.

  People       ${cloud.mara.name} (${cloud.mara.email}) and ${cloud.jonas.name} (${cloud.jonas.email})
  Workspaces   "Acme", and "Fair team" that ${cloud.mara.name} may only read
  Models       any question is answered "ok"; other answers: --replies=replies.json
  Templates    ${values.templates ?? 'ten samples and our own; others: --templates=folder'}

Start the application with "npm start", and sign in with your browser. On a machine without one, or as a second
device whose files go when this cloud does:
  HOME=${cloud.browser.folder} npm start

Make it misbehave, or look at what it was asked:
  curl -X POST -H 'content-type: application/json' ${cloud.address}/control/trouble \\
    -d '{"route": "GET /api/workspaces/*/changes", "code": "rate_limited", "times": 3}'
  curl -X PATCH -H 'content-type: application/json' ${cloud.address}/control -d '{"person": "refuses"}'
  curl ${cloud.address}/control/log`);

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  // Each handler works once, so a second signal of the same kind ends the process at once if
  // closing hangs. With both signals, force keeps the second removal from failing on a folder
  // already gone.
  process.once(signal, () => {
    rmSync(folder, { recursive: true, force: true });
    void Promise.all([cloud.close(), models.close()]).then(() => process.exit());
  });
}
