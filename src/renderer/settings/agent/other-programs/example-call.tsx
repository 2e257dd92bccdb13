/*
 * Writes out curl commands for the task service: one hands in a task, the others follow its events
 * and read its result. The service state gives the address and the agent, the current workspace
 * gives its id, and the client gives the name and token.
 */
import type { TaskServiceState } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { agentWorkspacesAtom, currentWorkspaceIdAtom } from "../../../state/agents/workspaces";
import { CodeBlock } from "../../../timeline/code/code-block";

interface ExampleCallProps {
  state: TaskServiceState;
  /** Without one, its places are marked. */
  client?: { name: string; token: string };
}

/** A call that works as it stands, in the workspace that the person is in. */
export function ExampleCall({ state, client = { name: "程序名称", token: "<令牌>" } }: ExampleCallProps) {
  const workspaceId = useAtomValue(currentWorkspaceIdAtom);
  const workspace = useAtomValue(agentWorkspacesAtom).find(({ id }) => id === workspaceId);
  // The fallback applies only while the state has no address; it then names the local machine
  // without a port.
  const { agentId, address = "127.0.0.1" } = state;
  // The taskId here is also part of the paths of the two later commands, so it must change in both
  // places.
  const order = {
    protocolVersion: "1.0",
    requestId: "example-1",
    payload: {
      taskId: "example-1",
      objective: "看看这个工作区，用三句话说明里面有什么",
      workspaceId: workspaceId ?? "<工作区>",
      targetAgentId: agentId,
      orchestratorAgentId: client.name,
      policy: { workspaceMode: "read-shared" },
    },
  };
  // The body stands in single quotes in the shell, where a quote can't be escaped directly. Each
  // one closes the string, adds an escaped quote and opens it again: it's becomes it'\''s.
  const body = JSON.stringify(order, null, 2).replaceAll("'", "'\\''");
  const call = (options: string, path: string, more = "") =>
    `curl ${options}http://${address}/v1/tasks${path} \\\n  -H 'Authorization: Bearer ${client.token}'${more}`;
  return (
    <div className="flex flex-col gap-3 select-text">
      <p className="text-muted-foreground">
        {workspace ? `在工作区「${workspace.name}」里执行一个任务。` : "执行一个任务。"}
        相同的 requestId 只执行一次；新任务请换用新的 requestId 和 taskId。
      </p>
      <CodeBlock language="bash" code={call("", "", ` \\\n  -d '${body}'`)} />
      <p className="text-muted-foreground">跟踪进度直到结束，然后读取结果：</p>
      <CodeBlock language="bash" code={`${call("-N ", "/example-1/events")}\n${call("", "/example-1/result")}`} />
    </div>
  );
}
