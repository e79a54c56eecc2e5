import { TestBed } from '@angular/core/testing';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { NotesBeside } from './notes-beside.ts';

test('a folder without notes is not read again after each start', async () => {
  const read: string[] = [];
  const start = async (workspacePath: string, pages: number): Promise<string> => {
    TestBed.resetTestingModule();
    const findNotes = async (folder: string) => {
      read.push(folder);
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
  await start('/empty', 0);
  await start('/empty', 0);
  expect(read).toEqual(['/empty']);
  expect(await start('/notes', 3)).toContain('holds 3 pages');
  expect(read).toEqual(['/empty', '/notes']);
});
