/*
 * Sends one start message as a line of JSON and turns whatever comes first, an answer, an error, a
 * close or the time limit, into a single outcome.
 */
import { connect } from "node:net";
import type { StartMessage } from "./start-message";

type HandOverOutcome =
  | "accepted"
  /** No host listens there. */
  | "nobody"
  /** A host is there and does not answer in time. */
  | "silent"
  /** The host went away or refused. */
  | "broken";

export const acceptance = "accepted\n";

export function handOver(address: string, message: StartMessage, limitMs: number): Promise<HandOverOutcome> {
  return new Promise((resolve) => {
    const socket = connect(address);
    let answer = "";
    const timer = setTimeout(finish, limitMs, "silent");
    function finish(outcome: HandOverOutcome): void {
      clearTimeout(timer);
      socket.destroy();
      resolve(outcome);
    }
    socket.setEncoding("utf8");
    socket.on("connect", () => socket.write(`${JSON.stringify(message)}\n`));
    socket.on("data", (text: string) => {
      answer += text;
      // An answer may come in pieces: "acc" can still grow into the acceptance, "no" cannot.
      if (answer === acceptance) finish("accepted");
      else if (!acceptance.startsWith(answer)) finish("broken");
    });
    socket.on("error", (error: NodeJS.ErrnoException) => {
      finish(error.code === "ENOENT" || error.code === "ECONNREFUSED" ? "nobody" : "broken");
    });
    // The destroy in finish leads here too; the promise is settled by then, so this late "broken"
    // changes nothing.
    socket.on("close", () => finish("broken"));
  });
}
