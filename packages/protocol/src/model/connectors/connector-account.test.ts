import { describe, expect, it } from 'vitest';
import {
  ConnectionEntryName,
  OAuthEntry,
  PutConnectorConnectionRequest,
  StartConnectorSignInRequest,
} from './connector-account.ts';
import { connectorSlug, splitPrefixedToolName } from './connector-tool-names.ts';

describe('tool names', () => {
  it.each([
    ['My API!', 'my_api_'],
    ['Corvelane', 'corvelane_connector'],
    ['A'.repeat(30), 'a'.repeat(24)],
    ['', ''],
  ])('slug of %j: %j', (name, slug) => expect(connectorSlug(name)).toBe(slug));

  it.each([
    ['notes__create_page', { slug: 'notes', tool: 'create_page' }],
    ['a___b', { slug: 'a', tool: '_b' }],
    ['a__b__c', { slug: 'a', tool: 'b__c' }],
    ['search', null],
    ['__x', null],
  ])('%s: %j', (name, split) => expect(splitPrefixedToolName(name)).toEqual(split));
});

const firstIssue = (result: { error?: { issues: { message: string }[] } | undefined }) =>
  result.error?.issues[0]?.message;

describe('sign-ins kept in the account', () => {
  it.each([
    [{ entries: { API_KEY: 'a' } }, undefined],
    [{ entries: { oauth: '{}' }, url: 'https://example.org' }, undefined],
    [{ entries: { oauth: '{}' } }, 'an OAuth sign-in names the server it is for'],
    [{ entries: {} }, 'a connection holds at least one entry'],
    [{ entries: { a: 'b' }, more: 1 }, expect.any(String)],
  ])('%j: %s', (request, problem) => {
    expect(firstIssue(PutConnectorConnectionRequest.safeParse({ version: 1, ...request }))).toEqual(problem);
  });

  it('name their entries plainly', () => {
    const names = ['API_KEY', 'expired', 'my key', 'a:b'];
    expect(names.map((name) => ConnectionEntryName.safeParse(name).success)).toEqual([true, false, false, false]);
  });

  it('start with own credentials only for an own app', () => {
    const ownApp = { client_id: 'a', client_secret: 'b' };
    const starts = (more: object) =>
      StartConnectorSignInRequest.safeParse({ version: 1, url: 'https://example.org', ...more }).success;
    expect([starts({ auth: 'oauth' }), starts({ auth: 'own-app', ownApp })]).toEqual([true, true]);
    expect([starts({ auth: 'oauth', ownApp }), starts({ auth: 'own-app' })]).toEqual([false, false]);
  });

  it('keep all that a vendor sent', () => {
    const entry = {
      tokens: { access_token: 'a', refresh_token: 'b', expires_in: 1 },
      clientInformation: { client_id: 'c' },
    };
    expect(OAuthEntry.parse(entry)).toEqual(entry);
  });
});
