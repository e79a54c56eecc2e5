import type { Actor, FetchReach } from '@corvelane/protocol';
import type { PluginGrant } from '@corvelane/protocol/model/plugins/plugin-grants';
import type {
  PluginCapabilityId,
  PluginPermissions,
  PluginScope,
} from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginStoppedCode } from '@corvelane/protocol/model/plugins/plugins';
import { scopeContains } from '../../workspace/resources.ts';
import { reachAllowed } from './allowlist.ts';
import type { DecisionRecord } from './decision-log.ts';

/** "ask" is a refusal too: of what the plugin declared as optional, which nobody has approved yet. */
export type Decision = 'allow' | 'ask' | 'deny';

export interface DecisionRequest {
  readonly pluginId: string;
  /** "extension" is to run at all, or to use a part of the package. No grant holds it: asked for are only refusals. */
  readonly capability: PluginCapabilityId | 'extension';
  /** The page, or the part of the package. */
  readonly resource?: string;
  readonly url?: string;
  /** Where the resource is to be moved; both places must be in reach. */
  readonly moveTo?: string;
  /** The page that the plugin was called for. */
  readonly currentPage?: string;
  /** Whoever asks has refused already, for this reason. */
  readonly stopped?: PluginStoppedCode;
}

interface BrokerDeps {
  /** Asked with each decision, since a grant may be gone by the next. */
  readonly grant: (pluginId: string) => PluginGrant | undefined;
  readonly optional: (pluginId: string) => PluginPermissions['optional'];
  /** On whose behalf the plugins act. */
  readonly driver: Actor;
  readonly record: (record: DecisionRecord) => void;
}

interface Judged {
  readonly result: Decision;
  readonly scope?: PluginScope;
  readonly reach?: FetchReach;
}

const DENIED: Judged = { result: 'deny' };

/** The one place that says what a plugin may do, and notes every answer. */
export class Broker {
  readonly #deps: BrokerDeps;

  constructor(deps: BrokerDeps) {
    this.#deps = deps;
  }

  decide(request: DecisionRequest): Decision {
    return this.#judge(request).result;
  }

  /** Of one request or redirect; null when it may not be sent. */
  networkReach({ pluginId, url }: { pluginId: string; url: string }): FetchReach | null {
    return this.#judge({ pluginId, capability: 'network', url }).reach ?? null;
  }

  #judge(request: DecisionRequest): Judged {
    let judged = DENIED;
    try {
      judged = this.#evaluate(request);
      return judged;
    } finally {
      const { currentPage: _, pluginId, ...asked } = request;
      const { scope, result } = judged;
      const { driver, record } = this.#deps;
      record({ at: new Date().toISOString(), pluginId, driver, ...asked, ...(scope && { scope }), result });
    }
  }

  #evaluate(request: DecisionRequest): Judged {
    const { pluginId, capability, url, stopped } = request;
    const capabilities = this.#deps.grant(pluginId)?.capabilities;
    if (stopped || !capabilities || capability === 'extension') return DENIED;
    // It follows from the approved editor script, for the page that the person writes in.
    if (capability === 'editor') return within({ kind: 'current-page' }, request);
    const granted = capabilities[capability];
    if (!granted) return this.#deps.optional(pluginId)?.[capability] ? { result: 'ask' } : DENIED;
    if (granted === true) return { result: 'allow' };
    if ('kind' in granted) return within(granted, request);
    const reach = url === undefined ? null : reachAllowed(granted, url);
    return reach ? { result: 'allow', reach } : DENIED;
  }
}

function within(scope: PluginScope, { resource, moveTo, currentPage }: DecisionRequest): Judged {
  const isInReach = (path: string): boolean => scopeContains(scope, path, currentPage ?? null);
  const allowed = resource !== undefined && isInReach(resource) && (moveTo === undefined || isInReach(moveTo));
  return { result: allowed ? 'allow' : 'deny', scope };
}
