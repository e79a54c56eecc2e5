import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { type AccountState, type ProfileChange, SIGNED_OUT } from '@corvelane/shared/bridge/account';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { AccountService } from './account-service.ts';

const ada = { id: 'u1', email: 'ada@example.com', name: 'Ada', role: 'Editor' };
const signedIn = (change = {}): AccountState => ({ user: { ...ada, ...change }, signInFailed: false });

function open(profile = { name: '', role: '', email: '' }) {
  const first = Promise.withResolvers<AccountState>();
  let push: (state: AccountState) => void = () => {};
  const updateProfile = vi.fn(async (_change: ProfileChange) => ({ saved: false, code: 'INVALID_NAME' }));
  const signIn = vi.fn(async () => {});
  const account = {
    signIn,
    state: () => first.promise,
    onState: (handler: typeof push) => {
      push = handler;
      return () => {};
    },
    signOut: async () => SIGNED_OUT,
    updateProfile,
  };
  const setProfile = vi.fn();
  const texts = Object.fromEntries(Object.entries(profile).map(([field, text]) => [field, signal(text)]));
  TestBed.configureTestingModule({
    providers: [
      { provide: BRIDGE, useValue: { account } },
      { provide: SettingsService, useValue: { loaded: signal(true), ...texts, setProfile } },
    ],
  });
  const service = TestBed.inject(AccountService);
  return {
    service,
    answer: first.resolve,
    push: (state: AccountState) => push(state),
    updateProfile,
    setProfile,
    signIn,
  };
}

test('a pushed state is not overwritten by the older first answer', async () => {
  const { service, answer, push } = open();
  expect(service.loaded()).toBe(false);
  push(signedIn());
  answer(SIGNED_OUT);
  await Promise.resolve();
  expect([service.loaded(), service.user()?.name]).toEqual([true, 'Ada']);

  await service.signOut();
  expect([service.user(), TestBed.inject(ToastService).toasts()[0]?.message]).toEqual([null, 'You are logged out.']);
});

test('a sign-in that cannot begin says why', async () => {
  const { service, signIn } = open();
  signIn.mockRejectedValue(new Error('Could not reach Corvelane.'));
  service.signIn();
  const { toasts } = TestBed.inject(ToastService);
  await vi.waitFor(() => expect(toasts()[0]?.message).toBe('Could not reach Corvelane.'), 20_000);
});

test.each([
  [
    'the account wins',
    { name: 'Other', role: '', email: '' },
    {},
    [{ name: 'Ada', role: 'Editor', email: ada.email }],
    [],
  ],
  [
    'an account without a name takes this one',
    { name: 'Me', role: 'Cook', email: '' },
    { name: '' },
    [],
    [{ name: 'Me', role: 'Cook' }],
  ],
  ['nothing to do', { name: 'Ada', role: 'Editor', email: ada.email }, {}, [], []],
])('%s', (_case, local, account, written, sent) => {
  const { push, setProfile, updateProfile } = open(local);
  push(signedIn(account));
  TestBed.tick();
  expect([setProfile.mock.calls.flat(), updateProfile.mock.calls.flat()]).toEqual([written, sent]);
});

test.each([
  ['INVALID_NAME', 'Enter a name of up to 100 characters.'],
  ['UNREACHABLE', 'Could not reach Corvelane. Check your connection and try again.'],
  ['constructor', 'Could not save. Try again.'],
])('a profile refused with %s', async (code, sentence) => {
  const { service, updateProfile } = open();
  updateProfile.mockResolvedValue({ saved: false, code });
  expect(await service.updateProfile({ name: 'x' })).toBe(sentence);
});
