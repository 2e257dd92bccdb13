/**
 * An automation or another program can order work that may do less than its session. Helpers and commands of that work
 * can outlast the turn, and each wakes the agent again: then it may do no more either, since nobody has allowed more.
 */
import type { PermissionMode } from "@riziro/shared/permissions";
import type { RunsPorts } from "../ports";
import type { RunRequest } from "../request/run-request";

interface Imposed {
  mode: PermissionMode;
  /** What the session itself had then. The person may choose something else since. */
  own: PermissionMode | undefined;
  /** Of which the work is a part, for whoever has ordered it. */
  taskId: string | undefined;
}

/** The rounds of a goal are the person's own order. */
const goesOn = ({ initiator, taskOrigin }: RunRequest) => initiator !== "goal" && taskOrigin?.actor.type === "system";

export function createImposedModes({ getSession }: Pick<RunsPorts["sessions"], "getSession">) {
  const imposed = new Map<string, Imposed>();

  return {
    /** The request, with the mode and the task of the work that goes on with it. */
    addedTo(request: RunRequest): RunRequest {
      const last = goesOn(request) && imposed.get(request.sessionId);
      if (!last) return request;
      const { permissionMode, permissionModeSource } = getSession(request.sessionId) ?? {};
      const hasChosen = permissionModeSource === "user" && permissionMode !== last.own;
      const { taskId } = last;
      return { ...request, ...(taskId && { taskId }), ...(!hasChosen && { permissionModeOverride: last.mode }) };
    },

    /** A turn begins with the request. */
    note(request: RunRequest): void {
      const { sessionId, permissionModeOverride: mode, taskId } = request;
      if (goesOn(request)) return;
      if (mode) imposed.set(sessionId, { mode, own: getSession(sessionId)?.permissionMode, taskId });
      else imposed.delete(sessionId);
    },
  };
}
