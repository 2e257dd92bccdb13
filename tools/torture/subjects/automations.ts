/*
 * Describes the store of automations twice, as a plain model and as the real service, so that the
 * two can be compared after a death. `propose` picks a step that fits the state, `outcomes` works
 * out the state that must follow, and the opened store performs the same step and reads back what
 * it holds. The model keeps short names for prompts; they become full texts on the way in and
 * names again on the way out.
 */
import { randomUUID } from "node:crypto";
import { layoutOf } from "@riziro/storage/root";
import { openAutomationIndex } from "../../../src/main/plans/automations/index-file";
import { createAutomationService } from "../../../src/main/plans/automations/service";
import type { Subject } from "../subject";
import { freshName, foundName, fullTextOf } from "../texts";

interface Task {
  prompt: string;
  runs: number;
}

/** By name. */
type Tasks = Record<string, Task>;

type Step =
  | { kind: "create" | "change"; name: string; prompt: string }
  /** A due time comes and is settled. */
  | { kind: "run" | "remove"; name: string };

const MOST = 10;
const place = { channelId: "channel", workspaceId: "workspace" };

export const automations: Subject<Tasks, Step> = {
  name: "automations",
  empty: {},

  // With one to nine automations a step creates in 3 of 9 cases, changes in 2, removes in 1 and
  // runs in 3. With none it has to create, and with ten it no longer does.
  propose(state, random) {
    const names = Object.keys(state);
    if (names.length === 0 || (names.length < MOST && random.onceIn(3))) {
      return { kind: "create", name: freshName("task", random, state), prompt: freshName("prompt", random) };
    }
    const name = random.pick(names);
    if (random.onceIn(3)) return { kind: "change", name, prompt: freshName("prompt", random) };
    return { kind: random.onceIn(4) ? "remove" : "run", name };
  },

  // Names neither refused nor interrupted states, so a step cut off halfway may leave only the
  // state before it or the one after.
  outcomes(state, step) {
    const { [step.name]: task, ...others } = state;
    switch (step.kind) {
      case "remove":
        return { done: others };
      case "run":
        return { done: { ...others, [step.name]: { ...task!, runs: task!.runs + 1 } } };
      default:
        // A new automation starts at 0 runs, and a changed one keeps its count: 2 runs with a new
        // prompt are still 2 runs.
        return { done: { ...others, [step.name]: { runs: task?.runs ?? 0, prompt: step.prompt } } };
    }
  },

  open(root) {
    const service = createAutomationService({
      index: openAutomationIndex(layoutOf(root).automationsPath),
      presetReferenceForAutomation: () => undefined,
      assertValidBoundAutomation: () => {},
      validatePresetReference: () => {},
      changed: () => {},
    });
    // Steps know an automation by its name, the service by its id. Looking it up each time also
    // works after the store was opened anew, but needs names to be unique.
    const find = (name: string) => service.listAutomations().find((automation) => automation.name === name)!;
    return {
      perform(step) {
        if (step.kind === "create") {
          const { name } = step;
          const prompt = fullTextOf(step.prompt);
          return void service.createAutomation({ name, prompt, scheduleType: "daily", timeOfDay: "09:00", ...place });
        }
        const { id } = find(step.name);
        if (step.kind === "remove") return void service.deleteAutomation(id);
        if (step.kind === "change") return void service.updateAutomation({ id, prompt: fullTextOf(step.prompt) });
        // One run takes two calls, and only both together may raise the count by one. After a
        // death between them the old count must still be found.
        const { triggerId } = service.enqueueAutomationTrigger({
          triggerId: randomUUID(),
          occurrenceId: randomUUID(),
          automationId: id,
          kind: "manual",
          status: "queued",
          scheduledAt: 1,
          createdAt: 1,
          updatedAt: 1,
        });
        return void service.settleAutomationTrigger(triggerId, {
          runAt: 1,
          sessionId: "",
          status: "success",
          durationMs: 1,
        });
      },
      read: () =>
        Object.fromEntries(
          service
            .listAutomations()
            .map(({ name, prompt, runCount }) => [name, { prompt: foundName(prompt), runs: runCount }]),
        ),
    };
  },
};
