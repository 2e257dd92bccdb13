/** The Core target and its generation that a call is meant for. */
export interface CoreResourceScope {
  readonly targetId: string;
  readonly generation: number;
}
