export { AgentToolbar } from "./agent-toolbar";
export { AgentView } from "./agent-view";
export { AgentQueues } from "./queue/agent-queues";
