/*
 * Plays a series of turns through the imposed modes and checks which permission mode the last
 * request ends up with. Each turn passes through addedTo and then note, as a real run does, over a
 * session that the test can replace.
 */
import { expect, test } from "vitest";
import type { StoredAgentSession } from "../../../workplace/sessions";
import type { RunRequest } from "../request/run-request";
import { createImposedModes } from "./imposed-modes";

const system = { taskOrigin: { actor: { type: "system" } } } as const;
/**
 * The system actor makes this a continuation; without it the turn would clear or replace the
 * imposed mode.
 */
const woken = { ...system, initiator: "delegation" } as const;
const automation = { initiator: "automation", permissionModeOverride: "auto" } as const;

test.each<[what: string, turns: Partial<RunRequest>[], chosen: Partial<StoredAgentSession>, mode: string | undefined]>([
  ["what an automation's helpers bring back", [automation, woken], {}, "auto"],
  ["and again", [automation, woken, woken], {}, "auto"],
  ["what comes back after the person has spoken", [automation, { initiator: "user" }, woken], {}, undefined],
  [
    "what comes back after the person has chosen a mode",
    [automation, woken],
    { permissionMode: "bypassPermissions", permissionModeSource: "user" },
    undefined,
  ],
  ["a round of the person's goal", [automation, { ...system, initiator: "goal" }], {}, undefined],
])("the mode that was imposed, for %s", (_, turns, chosen, mode) => {
  let session = {} as StoredAgentSession;
  const modes = createImposedModes({ getSession: () => session });
  let last: RunRequest | undefined;
  for (const [place, turn] of turns.entries()) {
    // Swapped in just before the last turn, so the person's choice differs from the undefined mode
    // noted when the automation began.
    if (place === turns.length - 1) session = chosen as StoredAgentSession;
    last = modes.addedTo({ sessionId: "s", userMessage: "", ...turn });
    // For a woken turn this changes nothing, which is why "auto" survives to a second one.
    modes.note(last);
  }
  expect(last?.permissionModeOverride).toBe(mode);
});
