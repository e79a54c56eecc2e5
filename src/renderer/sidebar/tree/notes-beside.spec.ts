import { TestBed } from '@angular/core/testing';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { NotesBeside } from './notes-beside.ts';

test('a folder without notes is not read again after each start if that takes long', async () => {
  const read: string[] = [];
  const now = performance.now.bind(performance);
  let passed = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now() + passed);
  const start = async (workspacePath: string, pages: number): Promise<string> => {
    TestBed.resetTestingModule();
    const findNotes = async (folder: string) => {
      read.push(folder);
      if (folder === '/large') passed += 60_000;
      return { kind: 'markdown', pages };
    };
    const asked = vi.fn(async () => ({ workspacePath }));
    TestBed.configureTestingModule({
      providers: [
        { provide: BRIDGE, useValue: { appState: asked } },
        { provide: EngineService, useValue: { findNotes } },
      ],
    });
    const fixture = TestBed.createComponent(NotesBeside);
    await vi.waitFor(() => expect(asked).toHaveBeenCalled(), 20_000);
    await fixture.whenStable();
    return (fixture.nativeElement as HTMLElement).textContent;
  };
  vi.stubGlobal('requestIdleCallback', (run: () => void) => run());
  localStorage.clear();
  await start('/large', 0);
  await start('/large', 0);
  expect(read).toEqual(['/large']);
  await start('/small', 0);
  expect(await start('/small', 3)).toContain('holds 3 pages');
  expect(read).toEqual(['/large', '/small', '/small']);
});
