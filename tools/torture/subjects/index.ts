/*
 * Gathers the subjects in one list, typed with unknown states and steps, so that a caller can go
 * through them without knowing the shape of each.
 */
import type { Subject } from "../subject";
import { automations } from "./automations";
import { chats } from "./chats";
import { planning } from "./planning";
import { runLedger } from "./run-ledger";
import { sessionList } from "./session-list";
import { sessionLogs } from "./session-logs";
import { sessionPlaces } from "./session-places";
import { settings } from "./settings";

export const subjects: readonly Subject<unknown, unknown>[] = [
  settings,
  runLedger,
  sessionList,
  sessionLogs,
  sessionPlaces,
  chats,
  planning,
  automations,
];
