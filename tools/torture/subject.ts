import type { Random } from "../testing/random";

/**
 * One of the stores, and what must be true about it whenever its program ends. The state is what a user would see of
 * it, with names in the place of texts; it is plain data and is never changed, only replaced.
 */
export interface Subject<State, Step> {
  name: string;
  /** As long as nothing was ever stored. */
  empty: State;
  /** How many changes to the disk its longest step makes, where that is more than usual. */
  mostCalls?: number;
  /** Something that a user could do now. */
  propose(state: State, random: Random): Step;
  outcomes(state: State, step: Step): Outcomes<State>;
  /** The store itself. Only the writer does this. */
  open(root: string): OpenSubject<State, Step>;
}

export interface Outcomes<State> {
  /** What holds from the moment at which the step is confirmed. */
  done: State;
  /** What may be found, beside the state before, when the disk had no room for the step. */
  refused?: State[];
  /** What may be found, beside the states before, after and refused, when the program died on the way. */
  interrupted?: State[];
}

export interface OpenSubject<State, Step> {
  perform(step: Step): unknown;
  read(): State | Promise<State>;
}
