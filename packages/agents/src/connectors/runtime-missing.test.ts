/*
 * Lays small variations over a stdio connector with the id cnx_a and compares the exact sentence,
 * or null, that the predicate returns for each.
 */
import type { Connector } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { findOnPath } from '../programs/process/find-on-path.ts';
import { runtimeMissingPredicate } from './runtime-missing.ts';

const bundle = { name: 'b', version: '1', sha256: '0' };
test.each([
  [{ transport: 'http' }, null],
  [{ command: 'node' }, null],
  [{ command: 'sh' }, null],
  [{ command: 'uvx' }, 'Needs uv on this computer'],
  [{ command: './none' }, 'Needs ./none on this computer'],
  [{ id: 'cnx_none', command: 'node', bundle }, 'Bundle not installed on this computer'],
  [{ command: '${__dirname}/server', bundle }, null],
  [{ command: '${__dirname}/server' }, 'Needs ${__dirname}/server on this computer'],
] as const)('%j: %s', (connector, needs) => {
  const missing = runtimeMissingPredicate({
    // Refusing uvx by hand makes its row come out the same whether or not the computer running the
    // test has it.
    finds: (command) => command !== 'uvx' && findOnPath(command) !== null,
    hasBundle: (id) => id === 'cnx_a',
  });
  expect(missing({ id: 'cnx_a', transport: 'stdio', ...connector } as unknown as Connector)).toBe(needs);
});
