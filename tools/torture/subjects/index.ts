import type { Subject } from "../subject";
import { chats } from "./chats";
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
];
