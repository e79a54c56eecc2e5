import {
  ExternalAgentCard,
  ExternalAgentId,
  ExternalInstalled,
  PlanLimitsResult,
  SignInMethod,
} from '../../model/agents/external-agents.ts';
import { ModelInfo } from '../../model/agents/models.ts';
import { RunErrorKind } from '../../model/threads/runs.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Nothing } from './fields.ts';

const agent = record({ agentId: ExternalAgentId });
const Cards = record({ agents: z.array(ExternalAgentCard) });
const models = z.array(ModelInfo);
const errorKind = RunErrorKind.optional();

export const externalAgentMethods = {
  /** Looking for copies on this computer takes seconds, so it must be asked for. */
  'external.state': method(record({ detect: z.boolean().optional() }), Cards),
  'external.checkUpdates': method(record({ force: z.boolean().default(false) }), Cards),
  'external.limits': method(agent, record({ limits: PlanLimitsResult })),
  'external.install': method(
    agent.extend({ source: z.enum(['download', 'installed', 'update']) }),
    record({ installed: ExternalInstalled }),
  ),
  /** Leaves everything as it was before the installation, which is then refused as cancelled. */
  'external.installCancel': method(agent, Nothing),
  'external.remove': method(agent, Nothing),
  /** Opens the program's own sign-in in a terminal, whose output arrives as events. */
  'external.signIn': method(
    agent.extend({ method: SignInMethod.default('browser') }),
    record({ sessionId: z.string() }),
  ),
  'external.signInInput': method(record({ sessionId: z.string(), text: z.string() }), Nothing),
  'external.signInCancel': method(record({ sessionId: z.string() }), Nothing),
  'external.signOut': method(agent, Nothing),
  'external.test': method(agent, record({ ok: z.boolean(), message: z.string(), errorKind, models })),
  /** Reads the models without a prompt, which costs the person nothing. */
  'external.probe': method(agent, record({ ok: z.boolean(), models, errorKind, message: z.string().optional() })),
};
