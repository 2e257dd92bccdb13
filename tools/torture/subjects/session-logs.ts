/*
 * Appends to, rewinds and removes the message logs of four fixed sessions. The state lists the
 * message names of each log in order. outcomes works out which partly written logs may be found
 * when a step does not finish, with beginningsOf giving the parts. When reading, each message is
 * hydrated and compared with the one that its name should have produced, so damage shows up as a
 * different name.
 */
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { createAgentPayloadCodec, createBlobStore } from "@riziro/storage/blobs";
import { resolveSessionStorePaths } from "@riziro/storage/root";
import { createMessageStore } from "@riziro/storage/sessions";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { Subject } from "../subject";
import { fillingOf, freshName } from "../texts";

/**
 * All four are in the state from the start, so removing a session empties its log and keeps its
 * key.
 */
const ids = ["a", "b", "c", "d"];

/** The names of each session's messages, in their order. */
type Logs = Record<string, string[]>;

type Step =
  | { kind: "append"; id: string; names: string[] }
  /** Goes back to an earlier message, while the run that is being stopped still has something to say. */
  | { kind: "rewind"; id: string; keep: number; meanwhile: string[] }
  | { kind: "remove"; id: string };

const MOST = 80;

export const sessionLogs: Subject<Logs, Step> = {
  name: "session logs",
  empty: Object.fromEntries(ids.map((id) => [id, []])),

  propose(state, random) {
    const id = random.pick(ids);
    // Gives from none to most names, most included.
    const names = (most: number) => Array.from({ length: random.below(most + 1) }, () => freshName("m", random));
    const log = state[id]!;
    if (log.length > 0 && (random.onceIn(8) || log.length > MOST)) {
      // keep is below the length, so at least one message is dropped, and 0 drops them all.
      return { kind: "rewind", id, keep: random.below(log.length), meanwhile: names(2) };
    }
    if (random.onceIn(20)) return { kind: "remove", id };
    return { kind: "append", id, names: [freshName("m", random), ...names(3)] };
  },

  outcomes(state, step) {
    const log = state[step.id]!;
    const withLog = (names: string[]) => ({ ...state, [step.id]: names });
    switch (step.kind) {
      case "append": {
        // An append that is cut short may leave any beginning of the new messages. For m1 and m2
        // that is none, m1, or both, but not m2 alone.
        const begun = beginningsOf(step.names).map((names) => withLog([...log, ...names]));
        return { done: withLog([...log, ...step.names]), interrupted: begun };
      }
      case "rewind": {
        const kept = log.slice(0, step.keep);
        // The log may be cut or not, and each beginning of the late messages may have arrived.
        // With m1, m2, m3, keep 1 and m4 arriving, the states are m1 m2 m3, then m1, then m1 m2 m3
        // m4, then m1 m4.
        const states = beginningsOf(step.meanwhile).flatMap((added) => [
          [...log, ...added],
          [...kept, ...added],
        ]);
        return { done: withLog([...kept, ...step.meanwhile]), refused: states.map(withLog) };
      }
      case "remove":
        return { done: withLog([]) };
    }
  },

  open(root) {
    // A root with logs but without a list of sessions refuses to begin one, and the list is another subject.
    const paths = resolveSessionStorePaths(join(root, "logs"));
    // The codec has to look in the blobs folder of the same paths, or texts that were moved out
    // could not be put back.
    const codec = createAgentPayloadCodec(createBlobStore(() => paths.blobsDir));
    const messages = createMessageStore(paths);

    async function rewind(id: string, keep: number, meanwhile: string[]): Promise<void> {
      // What is kept is settled before anything is said, so the late messages can only come in by
      // their own appends.
      const kept = (await messages.read(id)).slice(0, keep);
      const speak = async () => {
        for (const name of meanwhile) {
          // Waiting a turn of the event loop before each message lets the replacement get under
          // way first, so that the two overlap.
          await nextTurn();
          messages.append(id, [messageOf(name)]);
        }
      };
      // Both are started before either is awaited. Waiting for both to settle, even when one
      // fails, keeps a late append from running on after the step has ended. Then the first
      // failure is thrown.
      for (const outcome of await Promise.allSettled([messages.replace(id, kept), speak()])) {
        if (outcome.status === "rejected") throw outcome.reason;
      }
    }

    async function namesIn(id: string): Promise<string[]> {
      const whole = (await messages.read(id)).map((message) => codec.hydrate({ kind: "agent", id }, message));
      return (await Promise.all(whole)).map(({ message }) => nameIn(message));
    }

    return {
      async perform(step) {
        if (step.kind === "rewind") return rewind(step.id, step.keep, step.meanwhile);
        if (step.kind === "remove") return messages.remove(step.id);
        messages.append(step.id, step.names.map(messageOf));
        // The step ends only when the flush does.
        return messages.flush(step.id);
      },
      read: async () => Object.fromEntries(await Promise.all(ids.map(async (id) => [id, await namesIn(id)]))),
    };
  },
};

function messageOf(name: string): SDKMessage {
  return { type: "user", uuid: name, message: { content: [{ type: "text", text: fillingOf(name) }] } };
}

function nameIn(message: SDKMessage): string {
  const { uuid = "" } = message;
  // The message made by messageOf has no such field, so it is set aside. Any other extra field
  // counts as damage, and so does a different order of keys, because the JSON texts are compared.
  const { _riziroBlobs: _, ...content } = message;
  return JSON.stringify(content) === JSON.stringify(messageOf(uuid)) ? uuid : `damaged: ${uuid}`;
}

/**
 * For m1 and m2 this gives nothing, m1, and m1 with m2. Without names it still gives the empty
 * beginning, so the state before the step is always among the results.
 */
const beginningsOf = (names: readonly string[]) => [[], ...names.map((_, last) => names.slice(0, last + 1))];
