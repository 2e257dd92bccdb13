import type { StopReason } from "./outcome";

/**
 * Where a turn stands. What arrives meanwhile:
 *
 * |            | a message                      | the end of a background task   | a stop, the quit, a deletion         |
 * | ---------- | ------------------------------ | ------------------------------ | ------------------------------------ |
 * | preparing  | waits for the model's runtime  | the same                       | it is stored what was asked, no more |
 * | answering  | is read next, or at once       | is read next                   | the runtime has a moment to end      |
 * | waiting    | gets a turn of its own         | wakes the agent                | ends the background work             |
 * | making way | waits for the turn that begins | the same                       | stops that one, too                  |
 * | stopped    | waits for a free session       | is told with the next message  | the first reason counts              |
 * | ended      | the same                       | wakes the agent soon           | waits for the runtime to let go      |
 *
 * The agent's questions are answered as long as it can ask, and with "no" from the stop or the end on. A rewind, a fork
 * and a move are refused all the while, of the session and of its project: see `session-locks`.
 */
export type Phase =
  /** Nothing of it is stored yet. */
  | { name: "preparing" }
  | { name: "answering" }
  /** The agent has answered, and only its background work goes on. No runtime runs; to whoever has asked, it is over. */
  | { name: "waiting" }
  | { name: "making way" }
  | { name: "stopped"; reason: StopReason }
  /** By itself, well or not. */
  | { name: "ended" };

/** Such a turn takes nothing more, and only lets go of what it has. */
export const isOver = ({ name }: Phase): boolean => name === "making way" || name === "stopped" || name === "ended";
