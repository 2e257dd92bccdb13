import { createPlanningStore } from "@riziro/storage/planning";
import { layoutOf } from "@riziro/storage/root";
import type { Subject } from "../subject";
import { freshName, foundName, fullTextOf } from "../texts";

interface Todo {
  notes: string;
  isDone: boolean;
  /** How many of its reminders wait. */
  reminders: number;
}

/** By title. */
type Todos = Record<string, Todo>;

type Step =
  | { kind: "create"; title: string; notes: string; reminders: number }
  | { kind: "change"; title: string; notes: string }
  | { kind: "complete"; title: string }
  | { kind: "remove"; title: string };

const MOST = 12;
/**
 * read counts only pending reminders, so their times have to lie ahead of the clock for the count
 * to hold.
 */
const LATER = 4_000_000_000_000;

/** A todo, its notes and its reminders lie in several tables, and are there together or not at all. */
export const planning: Subject<Todos, Step> = {
  name: "planning",
  empty: {},

  propose(state, random) {
    const titles = Object.keys(state);
    if (titles.length === 0 || (titles.length < MOST && random.onceIn(3))) {
      const [title, notes] = [freshName("todo", random, state), freshName("notes", random)];
      return { kind: "create", title, notes, reminders: random.below(4) };
    }
    const title = random.pick(titles);
    if (random.onceIn(2)) return { kind: "change", title, notes: freshName("notes", random) };
    return { kind: random.pick<"complete" | "remove">(["complete", "remove"]), title };
  },

  outcomes(state, step) {
    const { [step.title]: todo, ...others } = state;
    if (step.kind === "remove") return { done: others };
    if (step.kind === "complete") {
      return { done: { ...others, [step.title]: { ...todo!, isDone: true, reminders: 0 } } };
    }
    const { title, notes } = step;
    const changed = step.kind === "create" ? { notes, isDone: false, reminders: step.reminders } : { ...todo!, notes };
    return { done: { ...others, [title]: changed } };
  },

  open(root) {
    const store = createPlanningStore({ databasePath: () => layoutOf(root).planningDatabasePath });
    const find = (title: string) => store.listTodos().find((todo) => todo.title === title)!;
    return {
      perform(step) {
        if (step.kind === "create") {
          const { title, notes } = step;
          const reminders = Array.from({ length: step.reminders }, (_, place) => ({ triggerAt: LATER + place }));
          return void store.createTodo({ title, notes: fullTextOf(notes), reminders });
        }
        const { id } = find(step.title);
        if (step.kind === "remove") return void store.deleteTodo(id);
        if (step.kind === "complete") return void store.updateTodo({ id, status: "completed" });
        // Only the notes are handed over. The model expects title, status and reminders to stay as
        // they were.
        return void store.updateTodo({ id, notes: fullTextOf(step.notes) });
      },
      read: () =>
        Object.fromEntries(
          store.listTodos().map(({ title, notes = "", status, reminders }) => [
            title,
            {
              notes: nameOfTrimmed(notes),
              isDone: status === "completed",
              reminders: reminders.filter((reminder) => reminder.status === "pending").length,
            },
          ]),
        ),
    };
  },
};

/** The store takes away the blanks around a text. */
function nameOfTrimmed(text: string): string {
  // The first word is taken as the name. An empty text gives an empty name.
  const [name = ""] = text.split(" ", 1);
  // The whole text is built anew from that name and trimmed as well, so a shortened or altered one
  // does not pass for it. Whatever differs goes to foundName as it was read.
  return text === fullTextOf(name).trim() ? name : foundName(text);
}
