import { TestBed } from '@angular/core/testing';
import { RpcError } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import type { DefinitionKind } from './definition-move-service.ts';
import { ScopeFieldComponent } from './scope-field.ts';

let agrees: boolean;
let move: () => Promise<{ path: string; pausedTasks: number }>;
let workspaceName: string;
const asked: { title: string; body?: string }[] = [];
const moves: string[][] = [];

beforeEach(() => {
  for (const list of [asked, moves]) list.length = 0;
  agrees = true;
  workspaceName = 'Acme';
  move = async () => ({ path: 'user:Agents/Scout.md', pausedTasks: 0 });
  const engine = {
    workspaceName: () => workspaceName,
    moveDefinition: (...asked: string[]) => (moves.push(asked), move()),
  };
  const confirm = { ask: async (question: { title: string }) => (asked.push(question), agrees) };
  TestBed.configureTestingModule({
    providers: [
      { provide: EngineService, useValue: engine },
      { provide: ConfirmService, useValue: confirm },
    ],
  });
});

function field(path: string | null, what: DefinitionKind = 'agent') {
  const fixture = TestBed.createComponent(ScopeFieldComponent);
  const given = { value: path?.startsWith('user:') ? 'personal' : 'workspace', path, name: 'Scout', what };
  for (const [name, value] of Object.entries(given)) fixture.componentRef.setInput(name, value);
  const told: string[] = [];
  fixture.componentInstance.valueChange.subscribe((scope) => told.push(scope));
  fixture.componentInstance.moved.subscribe((path) => told.push(path));
  fixture.detectChanges();
  const select = (fixture.nativeElement as HTMLElement).querySelector('button')!;
  return {
    told,
    shown: () => select.textContent.trim(),
    pick: async (label: string) => {
      select.click();
      fixture.detectChanges();
      const options = [...document.querySelectorAll<HTMLElement>('[role=option]')];
      options.find(({ textContent }) => textContent.includes(label))!.click();
      await fixture.whenStable();
    },
  };
}
const said = (): string[] =>
  TestBed.inject(ToastService)
    .toasts()
    .map(({ message }) => message);

it('only tells the choice for what is still to be created', async () => {
  const { pick, told, shown } = field(null);
  await pick('Everyone');
  await pick('Only me');
  expect([told, shown(), asked, moves]).toEqual([['personal'], 'Only me', [], []]);
});

it.each<[number, string]>([
  [0, 'Scout moved.'],
  [1, 'Scout moved. 1 scheduled task is paused until you choose an agent for it.'],
  [2, 'Scout moved. 2 scheduled tasks are paused until you choose an agent for them.'],
])('moves an agent and says that %i tasks wait', async (pausedTasks, sentence) => {
  move = async () => ({ path: 'user:Agents/Scout.md', pausedTasks });
  const { pick, told, shown } = field('team:Agents/Scout.md');
  await pick('Only me');
  expect(asked[0]).toMatchObject({
    title: 'Move Scout to personal?',
    body: expect.stringContaining('Scheduled tasks'),
  });
  expect([moves, told, shown()]).toEqual([[['team:Agents/Scout.md', 'personal']], ['user:Agents/Scout.md'], 'Only me']);
  expect(said()).toEqual([sentence]);
});

it.each<[string, DefinitionKind, string, string]>([
  ['team:Skills/Scout', 'skill', 'Only me', 'Only you will see it, in every workspace you open.'],
  [
    'user:Integrations/Scout.md',
    'connector',
    'Everyone',
    'Everyone in this workspace will see it. Its memory and sign-ins stay where they are.',
  ],
])('asks first, and stays at %s when the answer is no', async (path, what, choice, body) => {
  agrees = false;
  workspaceName = '';
  const { pick, told, shown } = field(path, what);
  const before = shown();
  await pick(choice);
  expect([asked[0]?.body, moves, told, shown()]).toEqual([body, [], [], before]);
});

it.each([
  [new RpcError('no', 'agent_running'), 'Scout is running. Wait for the run to finish.'],
  [new RpcError('no', 'name_taken'), 'Something with this name is already there.'],
  [new RpcError('no', 'permission_denied'), 'You can read this workspace but not add to it.'],
  [new Error('The disk is full.'), 'The disk is full.'],
])('says why it could not be moved: %s', async (error, sentence) => {
  move = () => Promise.reject(error);
  const { pick, told, shown } = field('team:Agents/Scout.md');
  await pick('Only me');
  expect([said(), told, shown()]).toEqual([[sentence], [], 'Everyone in this workspace']);
});

it('leaves alone what lies in neither place', async () => {
  const { pick, shown } = field('Notes/Scout.md');
  await pick('Only me');
  expect([asked, moves, shown()]).toEqual([[], [], 'Everyone in this workspace']);
});
