import { request } from "./row";
import type { TaskServiceState } from "./types/task-service";

/** Who else on this machine may hand tasks to the agent. */
export const taskServiceMessages = {
  "task-service:get-state": request<[], TaskServiceState>().as("getTaskServiceState"),
  "task-service:set-enabled": request<[isEnabled: boolean], TaskServiceState>()
    .as("setTaskServiceEnabled")
    .changing("task-service:get-state"),
  /** The token is in this answer and nowhere else. */
  "task-service:pair-client": request<[name: string], TaskServiceState & { token: string }>()
    .as("pairTaskClient")
    .changing("task-service:get-state"),
  "task-service:let-client-write": request<[name: string, mayWrite: boolean], TaskServiceState>()
    .as("letTaskClientWrite")
    .changing("task-service:get-state"),
  "task-service:revoke-client": request<[name: string], TaskServiceState>()
    .as("revokeTaskClient")
    .changing("task-service:get-state"),
};
