import { record, z } from '@corvelane/protocol';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newGround, openWindow } from './test/window.ts';

const Draft = record({ title: z.string() });

test('a form begins with what was typed in it before, until that is saved', async () => {
  const ground = newGround();
  const open = async () => {
    const window = await openWindow({}, ground);
    await window.engine.connect();
    return window;
  };
  const first = await open();
  const form = first.engine.keptForm('task:new', Draft);
  expect(form.left).toBeNull();
  form.keep({ title: 'Ask' });
  expect(first.engine.keptForm('task:new', Draft).left).toEqual({ title: 'Ask' });
  form.keep({ title: 'Ask Ada' });
  await first.leave();

  const second = await open();
  onTestFinished(second.close);
  const again = second.engine.keptForm('task:new', Draft);
  expect([again.left, second.engine.keptForm('task:other', Draft).left]).toEqual([{ title: 'Ask Ada' }, null]);
  again.keep({ title: 'Ask Ada again' });
  await vi.waitFor(
    () => expect([...ground.texts.values()]).toMatchObject([{ text: '{"title":"Ask Ada again"}' }]),
    20_000,
  );
  again.drop();
  await vi.waitFor(() => expect(ground.texts.size).toBe(0), 20_000);
  expect(second.engine.keptForm('task:new', Draft).left).toBeNull();
});

test('what was written to a conversation goes with it', async () => {
  const window = await openWindow({ 'thread.delete': () => ({}) });
  onTestFinished(window.close);
  const { engine } = window;
  await engine.connect();
  const Message = record({ text: z.string() });
  const [gone, other] = ['gone', 'other'].map((id) => engine.keptForm(`message:${id}`, Message));
  gone!.keep({ text: 'Never sent' });
  other!.keep({ text: 'Later' });
  // By a window that opened after this one, and is closed.
  const { texts } = window.ground;
  const elsewhere = { id: 'x', kind: 'form', name: 'message:gone', text: '{}', workspace: '' } as const;
  texts.set('x', elsewhere).set('y', { ...elsewhere, id: 'y', name: 'message:other' });
  await engine.deleteThread('gone');
  await vi.waitFor(() => expect([texts.has('x'), texts.has('y')]).toEqual([false, true]), 20_000);
  expect(engine.keptForm('message:gone', Message).left).toBeNull();
  expect(engine.keptForm('message:other', Message).left).toEqual({ text: 'Later' });
});
