import { globSync } from 'node:fs';
import { runInNewContext } from 'node:vm';
import { build } from 'esbuild';
import { expect, test, vi } from 'vitest';

// The command line's check and the assembling of the artifact script are tools for developers.
const NOT_FOR_THE_WINDOW = ['**/*.test.ts', 'check.ts', 'util/artifact-script/**'];

test('every file runs where there are no Node modules, and no code is made from text', async () => {
  const files = globSync('**/*.ts', { cwd: import.meta.dirname, exclude: NOT_FOR_THE_WINDOW });
  const contents = `
    ${files.map((file, index) => `export * as file${index} from ${JSON.stringify(`./${file}`)};`).join('\n')}
    import { Actor } from './index.ts';
    answer(Actor.parse({ kind: 'user', id: 'ada', more: 1 }));`;
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: import.meta.dirname },
    platform: 'browser',
    globalName: 'protocol',
    bundle: true,
    write: false,
  });

  // Even a refused attempt would be reported by the window as a breach of its policy.
  const attempt = vi.fn();
  const answer = vi.fn();
  const page = { answer, Function: attempt, eval: attempt, TextEncoder, TextDecoder, URL };
  runInNewContext(outputFiles[0]!.text, page, { contextCodeGeneration: { strings: false } });
  expect(answer).toHaveBeenCalledWith({ kind: 'user', id: 'ada' });
  expect(attempt).not.toHaveBeenCalled();
});
