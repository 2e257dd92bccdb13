/*
 * Creates, changes and removes sessions in the session index, each known by its title and holding
 * a model, bindings or neither. A change can touch two files, the list and the one for the
 * bindings, so outcomes also names the state in between. open looks up the stored record by title
 * and merges the change into it, and read leaves out what is not set so that the states compare
 * equal.
 */
import { randomUUID } from "node:crypto";
import { layoutOf } from "@riziro/storage/root";
import { createSessionIndexStore } from "@riziro/storage/sessions";
import type { Subject } from "../subject";
import { freshName, foundName, fullTextOf } from "../texts";

interface Session {
  model?: string;
  /** What the engine needs to go on. It lies in a file of its own. */
  bindings?: string;
}

/** By title. */
type Sessions = Record<string, Session>;

type Step =
  | { kind: "create"; title: string }
  | { kind: "change"; title: string; change: Session }
  | { kind: "remove"; title: string };

const MOST = 12;

export const sessionList: Subject<Sessions, Step> = {
  name: "session list",
  empty: {},

  propose(state, random) {
    const titles = Object.keys(state);
    if (titles.length === 0 || (titles.length < MOST && random.onceIn(4))) {
      return { kind: "create", title: freshName("session", random, state) };
    }
    const title = random.pick(titles);
    if (random.onceIn(5)) return { kind: "remove", title };
    const [model, bindings] = [freshName("model", random), freshName("bindings", random)];
    // Drawing model and bindings alone as well as together covers changes that touch one part and
    // changes that touch both.
    return { kind: "change", title, change: random.pick<Session>([{ model }, { bindings }, { model, bindings }]) };
  },

  outcomes(state, step) {
    const { [step.title]: session = {}, ...others } = state;
    if (step.kind === "create") return { done: { ...others, [step.title]: {} } };
    if (step.kind === "remove") return { done: others };
    const { bindings } = step.change;
    // The bindings may be new while the model is still old, but not the reverse. A session with
    // model1 that is to get model2 and bindings2 may be left with model1 and bindings2. A change
    // of the model alone has no such middle state.
    const halfDone = bindings ? [{ ...others, [step.title]: { ...session, bindings } }] : [];
    return { done: { ...others, [step.title]: { ...session, ...step.change } }, refused: halfDone };
  },

  open(root) {
    const index = createSessionIndexStore(layoutOf(root).agentSessionsIndexPath);
    // The list is read anew on each call, so the record includes the changes of earlier steps.
    const find = (title: string) => index.list().find((session) => session.title === title)!;
    return {
      perform(step) {
        // The id is random and the times are fixed. The state holds neither, so they cannot make
        // it differ.
        if (step.kind === "create")
          return index.put({ id: randomUUID(), title: step.title, createdAt: 1, updatedAt: 1 });
        if (step.kind === "remove") return index.remove(find(step.title).id);
        const { model, bindings } = step.change;
        // The found record is spread first, so the fields that the change does not name are put
        // back as they were.
        return index.put({
          ...find(step.title),
          ...(model && { modelId: model }),
          ...(bindings && { piEntryBindings: { text: fullTextOf(bindings) } }),
        });
      },
      // An unset field is left out instead of being set to undefined, which matches the empty
      // object of a new session.
      read: () =>
        Object.fromEntries(
          index.list().map(({ title, modelId, piEntryBindings }) => [
            title,
            {
              ...(modelId && { model: modelId }),
              ...(piEntryBindings && { bindings: foundName(String(piEntryBindings.text)) }),
            },
          ]),
        ),
    };
  },
};
