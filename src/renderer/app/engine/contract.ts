import type { EngineContract, EngineMethod, ParamsOf, ResultOf } from '@corvelane/protocol';

export type Params<M extends EngineMethod> = ParamsOf<EngineContract, M>;
export type Answer<M extends EngineMethod> = ResultOf<EngineContract, M>;
