// A service that behaves like the application's cloud, on this machine alone and in memory.
import type { WorkspaceRole } from '@corvelane/protocol/model/cloud/cloud-resources';
import { close, listen } from '../local-server.ts';
import { accountRoutes } from './account.ts';
import { uploadRoutes } from './blobs.ts';
import { openBrowser, type Browser } from './browser.ts';
import { bucketRoutes } from './bucket.ts';
import { canvasRoutes } from './canvases.ts';
import { connectionRoutes } from './connections.ts';
import { connectorSignInRoutes } from './connector-sign-ins.ts';
import { beginAnew, contentsOf, trashedTexts, write } from './content.ts';
import { controlRoutes } from './control.ts';
import { documentRoutes } from './documents.ts';
import { feedRoutes } from './feed.ts';
import { fileVersionRoutes } from './file-versions.ts';
import { gatewayRoutes } from './gateway.ts';
import { holdRoutes } from './holds.ts';
import { occurrenceRoutes } from './occurrences.ts';
import { providerKeyRoutes } from './provider-keys.ts';
import { registrationRoutes } from './registrations.ts';
import { startRelay } from './relay.ts';
import { resourceRoutes } from './resources.ts';
import { routeAddress } from './route.ts';
import { runRoutes } from './run-routes.ts';
import type { RunStep } from './run-script.ts';
import { type Asked, cloudServer } from './server.ts';
import { cookieOf, signIn } from './sessions.ts';
import { settingsRoutes } from './settings.ts';
import { signInRoutes } from './sign-in-page.ts';
import { actorOf, newCloud, newWorkspace, type Cloud, type Habits, type Person, type Workspace } from './state.ts';
import { templateRoutes } from './templates.ts';
import { threadRoutes } from './threads.ts';
import { Troubles, type Trouble } from './trouble.ts';
import { usageRoutes } from './usage.ts';
import { personalFolderOf, workspaceRoutes } from './workspaces.ts';

/** A person with a session whose cookie never changes. */
export interface Account extends Person {
  readonly cookie: string;
}

export interface StandInCloud {
  /** What CORVELANE_CLOUD_API is set to, and CORVELANE_CLOUD_SITE too where the site has no address of its own. */
  readonly address: string;
  readonly site: string;
  readonly mara: Account;
  readonly jonas: Account;
  /** Where a real service is free, this one does as it is told here, from the next request on. */
  readonly habits: Habits;
  /** Every request since the start, oldest first. */
  readonly log: readonly Asked[];
  /** The logged requests to a route, such as "PUT /api/threads/*". */
  asked(route: string): Asked[];
  /** Lets the next requests to a route go wrong; gives what calls it off. */
  trouble(route: string, trouble: Trouble): () => void;
  /** Mara's, unless it says otherwise. Content is by path, from the root folders "Data" and "Team" down. */
  workspace(options?: WorkspaceOptions): Promise<CloudWorkspace>;
  /** The folder that follows the person themselves, with root folders such as "Agents". */
  personalFolder(person: Person): CloudWorkspace;
  readonly browser: Browser;
  /** What the next run in the cloud does; without it a run only answers. */
  nextRun(...steps: RunStep[]): void;
  /** All that the cloud holds, for tests that need to look or reach deeper. */
  readonly state: Cloud;
  close(): Promise<void>;
}

export interface WorkspaceOptions {
  name?: string;
  roles?: { mara?: WorkspaceRole; jonas?: WorkspaceRole };
  content?: Readonly<Record<string, string | Uint8Array>>;
}

export interface CloudWorkspace {
  readonly id: Workspace['id'];
  readonly state: Workspace;
  /** Writes a page or file as Jonas would on another device. */
  write(path: string, content: string | Uint8Array): Promise<void>;
  /** Gives a page a new, empty live document. */
  beginAnew(path: string): void;
  /** Live folders (null), pages (their text) and files (their bytes) by their path. */
  contents(): ReturnType<typeof contentsOf>;
  trashedTexts(): string[];
  /** Devices that have not read all changes so far need the whole manifest again. */
  forgetFeed(): void;
  /** Ends the streams on which devices hear of changes. */
  hangUp(): void;
}

const PEOPLE = [
  { id: '7b1f6a52-1c5e-4d0a-9a44-1d2b8f0c3e01', email: 'mara@example.org', name: 'Mara Lind', role: 'Founder' },
  { id: '7b1f6a52-1c5e-4d0a-9a44-1d2b8f0c3e02', email: 'jonas@example.org', name: 'Jonas Berg', role: 'Sales' },
] as const;

interface CloudOptions {
  port?: number;
  /** Where the account site is also served. */
  sitePort?: number;
  /** A scripted model server's address, which the model gateway asks. */
  models?: string;
  /** A folder with one folder for each template of the catalogue. */
  templates?: string;
}

export async function startCloud(options: CloudOptions = {}): Promise<StandInCloud> {
  const state = newCloud();
  const troubles = new Troubles();
  const log: Asked[] = [];
  const [mara, jonas] = PEOPLE.map((person) => {
    const account = { ...person };
    state.people.push(account);
    const cookie = cookieOf(signIn(state, account, person.email.split('@')[0]));
    return Object.defineProperty(account, 'cookie', { value: cookie }) as Account;
  }) as [Account, Account];

  const routes = [
    accountRoutes,
    signInRoutes,
    workspaceRoutes,
    feedRoutes,
    resourceRoutes,
    uploadRoutes,
    bucketRoutes,
    fileVersionRoutes,
    documentRoutes,
    canvasRoutes,
    settingsRoutes,
    providerKeyRoutes,
    threadRoutes,
    runRoutes,
    usageRoutes,
    registrationRoutes,
    holdRoutes,
    occurrenceRoutes,
    connectionRoutes,
    connectorSignInRoutes,
  ].flatMap((area) => area(state));
  if (options.models) routes.push(...gatewayRoutes(state, options.models));
  if (options.templates) routes.push(...templateRoutes(state, options.templates));
  const parts = { cloud: state, routes, troubles, log };
  const [server, siteServer] = [cloudServer(parts), cloudServer(parts)];
  const [address, site, relay] = await Promise.all([
    listen(server, options.port),
    options.sitePort === undefined ? undefined : listen(siteServer, options.sitePort),
    startRelay(state),
  ]);
  state.address = address;
  state.relay = relay;
  const browser = openBrowser(address, mara.email);
  routes.push(...controlRoutes({ cloud: state, browser, troubles, log }));

  const reach = (workspace: Workspace): CloudWorkspace => ({
    id: workspace.id,
    state: workspace,
    write: (path, content) => write(state, workspace, { path, content, actor: actorOf(jonas) }),
    beginAnew: (path) => beginAnew(state, workspace, path),
    contents: () => contentsOf(workspace),
    trashedTexts: () => trashedTexts(workspace),
    forgetFeed: () => void (workspace.forgotten = workspace.feed.length),
    hangUp: () => workspace.followers.forEach((follower) => follower.hangUp()),
  });

  return {
    address,
    site: site ?? address,
    mara,
    jonas,
    habits: state.habits,
    log,
    asked(route) {
      const fits = routeAddress(route);
      return log.filter(({ method, path }) => fits(method, path.split('?')[0]!) !== null);
    },
    trouble: (route, trouble) => troubles.add(route, trouble),
    async workspace({ name = 'Studio', roles = {}, content = {} } = {}) {
      const workspace = newWorkspace(state, name, mara);
      const { mara: hers = 'admin', jonas: his = 'editor' } = roles;
      workspace.members.set(mara.id, hers).set(jonas.id, his);
      const opened = reach(workspace);
      for (const [path, text] of Object.entries(content)) await opened.write(path, text);
      return opened;
    },
    personalFolder: (person) => reach(personalFolderOf(state, person)),
    browser,
    nextRun: (...steps) => void state.scripts.push(steps),
    state,
    async close() {
      browser.close();
      for (const run of state.runs.values()) run.stop.abort();
      await Promise.all([close(server), close(siteServer), relay.close()]);
    },
  };
}
