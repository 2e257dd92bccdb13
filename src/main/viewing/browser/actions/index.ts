/**
 * What an agent does in the pages of its session. It cannot see them, so every answer says honestly what came of an
 * action, and nothing that it types stands in a trace or an error.
 */
import { acting } from "./acting";
import { navigating } from "./navigating";
import { reading } from "./reading";
import { createWork, type ActionPorts } from "./work";

export type { ActionPorts, Target } from "./work";
export type BrowserActions = ReturnType<typeof createBrowserActions>;

export function createBrowserActions(ports: ActionPorts) {
  const work = createWork(ports);
  return {
    ...navigating(ports, work),
    ...reading(ports, createWork(ports, { onlyReads: true })),
    ...acting(ports, work),
  };
}
