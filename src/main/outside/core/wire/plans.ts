/** Todos, calendars and automations. A Core's plans are not divided by workspaces. */
import { isRecord } from "@riziro/shared";
import type { ServedName } from "@riziro/shared/messages";
import type { Operation } from "./calls";
import type { WireForms } from "./form";

/**
 * Most plans pass their arguments on unchanged. Automations go as one object with an
 * `operationId`, which `automation` puts in.
 */
export const planForms = {
  "planning:list-todos": 1,
  "planning:create-todo": 1,
  "planning:start-todo-agent": 1,
  "planning:update-todo": 1,
  "planning:delete-todo": 1,
  "planning:list-calendar-events": 1,
  "planning:create-calendar-event": 1,
  "planning:update-calendar-event": 1,
  "planning:delete-calendar-event": 1,
  "planning:list-groups": 1,
  "planning:create-group": 1,
  "planning:update-group": 1,
  "planning:delete-group": 2,
  "planning:list-tags": 0,
  "planning:create-tag": 1,
  "planning:update-tag": 1,
  "planning:delete-tag": 1,
  "planning:list-active-reminders": 0,
  "planning:acknowledge-reminder": 1,
  "planning:snooze-reminder": { operation: ({ id, minutes }) => ["snoozePlanningReminder", [id, minutes]] },
  "automation:list": { operation: () => automation("list") },
  "automation:create": {
    operation(given) {
      // The id belongs beside the input and not in it, so it is taken out before the rest is sent
      // as `input`.
      const { operationId, ...input } = automationInput(given);
      // When the page names no time zone, the one of this desktop is sent along explicitly. An
      // update does not fill it in, so there a missing zone stays missing.
      const { timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone } = input;
      return automation("create", { input: { ...input, timeZone } }, operationId);
    },
  },
  "automation:update": {
    operation(given) {
      const { operationId, ...input } = automationInput(given);
      return automation("update", { input }, operationId);
    },
  },
  "automation:delete": { operation: (id) => automation("delete", { id }) },
  "automation:toggle": {
    operation(id, active) {
      // Checked while running, because the types do not hold for what a page really sends: a text
      // such as "false" would otherwise pass as a value.
      if (typeof active !== "boolean") throw new Error("active必须是boolean");
      return automation("update", { input: { id, active } });
    },
  },
  "automation:run-now": { operation: (id) => automation("run_now", { id }) },
  "automation:maintenance": {
    operation: ({ operation, workspaceId, expectedHash, id }) =>
      automation(operation, { workspaceId, expectedHash, id }),
  },
} satisfies Partial<WireForms<ServedName>>;

/** A Core knows a change again by its id. */
function automation(operation: string, payload: object = {}, operationId?: unknown): Operation {
  // An id is trimmed, so " x " becomes "x". A blank or missing one is replaced by a new UUID,
  // which makes every such request a change of its own. To have a repeated request known again,
  // the page must send the same id.
  const given = typeof operationId === "string" && operationId.trim();
  return [operation, [{ ...payload, operationId: given || crypto.randomUUID() }]];
}

function automationInput(given: unknown): Record<string, unknown> {
  if (!isRecord(given)) throw new Error("Automation输入必须是对象");
  return given;
}
