import { computed, signal } from '@angular/core';
import type { DefinitionScope } from '@corvelane/protocol';
import { builtInConnectorNameProblem } from '../../parts/connectors/catalog/connector-catalog.ts';

const HERE = /^(localhost|127\.0\.0\.1|\[::1\])(:|\/|$)/i;
/** Says itself that no host has a blank in its name: browsers take one for "%20". */
const WEB_ADDRESS = /^https?:\/\/[^\s/?#]+([/?#]|$)/i;

/** People copy addresses without what browsers hide. */
function completeAddress(typed: string): string {
  const address = typed.trim();
  if (/^[a-z][a-z+.-]*:\/\//i.test(address)) return address;
  return `${HERE.test(address) ? 'http' : 'https'}://${address}`;
}

/** A remote server as the person types it. */
export class CustomAddress {
  readonly name = signal('');
  readonly url = signal('');
  readonly headers = signal<readonly { key: string; value: string }[]>([]);
  readonly scope = signal<DefinitionScope>('workspace');
  readonly complete = computed(() => this.name().trim() !== '' && this.url().trim() !== '');

  setHeader(index: number, change: { key?: string; value?: string }): void {
    this.headers.update((headers) => headers.map((header, at) => (at === index ? { ...header, ...change } : header)));
  }

  /** What to ask the engine for; throws a sentence for what it cannot be asked. */
  request() {
    const problem = builtInConnectorNameProblem(this.name());
    if (problem) throw new Error(problem);
    const url = completeAddress(this.url());
    if (!WEB_ADDRESS.test(url) || !URL.canParse(url))
      throw new Error('That is no web address. It begins with https://.');
    const headers = Object.fromEntries(
      this.headers().flatMap(({ key, value }) => (key.trim() ? [[key.trim(), value]] : [])),
    );
    const custom = { name: this.name().trim(), url, ...(Object.keys(headers).length > 0 && { headers }) };
    return { custom, scope: this.scope() };
  }

  reset(): void {
    this.name.set('');
    this.url.set('');
    this.headers.set([]);
    this.scope.set('workspace');
  }
}
