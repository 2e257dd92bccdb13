/** The Core target and its generation that a call is meant for. */
export interface CoreResourceScope {
  readonly targetId: string;
  /** Whole and never negative; takes a new value whenever another Core, or a new connection to it, answers. */
  readonly generation: number;
}

/** A scoped request carries its scope as one more, last argument: a record with only this key. */
export const coreScopeKey = "__riziroCoreResourceScope";
