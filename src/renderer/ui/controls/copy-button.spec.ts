import { Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { CopyButton } from './copy-button.ts';
import { ToastService } from '../overlays/toast.ts';

@Component({
  imports: [CopyButton],
  template: '<button cvlCopyButton="words" #copy="cvlCopyButton">{{ copy.copied() }}</button>',
})
class Host {}

afterEach(() => void vi.useRealTimers());

function setUp(writeText: () => Promise<void>) {
  vi.useFakeTimers();
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  const success = vi.spyOn(TestBed.inject(ToastService), 'success').mockReturnValue();
  const host = TestBed.createComponent(Host);
  const button = (host.nativeElement as HTMLElement).querySelector('button')!;
  const click = async () => {
    button.click();
    await vi.advanceTimersByTimeAsync(0);
  };
  const copied = () => {
    host.detectChanges();
    return button.textContent;
  };
  host.detectChanges();
  return { click, copied, success };
}

test('a second copy shows its check mark for as long as the first', async () => {
  const { click, copied, success } = setUp(() => Promise.resolve());
  await click();
  await vi.advanceTimersByTimeAsync(1000);
  await click();
  await vi.advanceTimersByTimeAsync(1499);
  expect(copied()).toBe('true');
  await vi.advanceTimersByTimeAsync(1);
  expect(copied()).toBe('false');
  expect(success.mock.calls).toEqual([['Copied'], ['Copied']]);
});

test('a refused copy claims nothing', async () => {
  const { click, copied, success } = setUp(() => Promise.reject(new Error('no')));
  await click();
  expect(copied()).toBe('false');
  expect(success).not.toHaveBeenCalled();
});
