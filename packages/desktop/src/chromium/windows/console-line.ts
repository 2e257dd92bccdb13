/*
 * Turns DevTools events into console lines and frees the page's objects that came with them. Both
 * exported functions take the same event: one reads its payload, the other only sends a command to
 * the session.
 */
import type { Protocol } from "devtools-protocol";
import type { ConsoleLine } from "../../runtime";
import type { DevToolsEvent, DevToolsSession } from "../../devtools";

/**
 * Types not listed here, such as "log", become "info" where this is read.
 */
const levels: Readonly<Record<string, ConsoleLine["level"]>> = {
  debug: "verbose",
  verbose: "verbose",
  warning: "warning",
  error: "error",
  assert: "error",
};

/** What the page's console shows for this event, whoever wrote it there. */
export function consoleLineOf({ name, payload }: DevToolsEvent): ConsoleLine | undefined {
  switch (name) {
    case "Runtime.consoleAPICalled": {
      // The top frame is the place of the call. DevTools counts lines from 0, so 4 becomes 5; an
      // unknown line becomes 0.
      const caller = payload.stackTrace?.callFrames[0];
      return {
        level: levels[payload.type] ?? "info",
        text: payload.args.map(describeValue).join(" "),
        source: caller?.url ?? "",
        line: (caller?.lineNumber ?? -1) + 1,
      };
    }
    case "Runtime.exceptionThrown": {
      const { exception, text, url, lineNumber } = payload.exceptionDetails;
      const thrown = exception ? describeValue(exception) : "";
      return { level: "error", text: `${text} ${thrown}`.trim(), source: url ?? "", line: lineNumber + 1 };
    }
    case "Log.entryAdded": {
      const { level, text, url, lineNumber } = payload.entry;
      return { level: levels[level] ?? "info", text, source: url ?? "", line: (lineNumber ?? -1) + 1 };
    }
    default:
      return undefined;
  }
}

/** The page keeps every object that it tells of alive, until whoever heard it lets go. */
export function letGoOfLogged({ name, payload }: DevToolsEvent, session: DevToolsSession): void {
  const hasObjects =
    (name === "Runtime.consoleAPICalled" && payload.args.some(({ objectId }) => objectId)) ||
    (name === "Log.entryAdded" && payload.entry.args) ||
    name === "Runtime.exceptionThrown";
  if (hasObjects) session.tell("Runtime.releaseObjectGroup", { objectGroup: "console" });
}

function describeValue(value: Protocol.Runtime.RemoteObject): string {
  if (value.type === "string") return value.value as string;
  // The order matters: `NaN` or a bigint comes only as `unserializableValue`, an object has a
  // description, and `null` or `undefined` is left to `String`.
  return value.unserializableValue ?? value.description ?? String(value.value);
}
