export { AgentToolbar } from "./agent-toolbar";
export { AgentView } from "./agent-view";
export { FilePanelButton } from "./files/file-panel-button";
export { filePanelOpenAtom, filePanelPlaceAtom } from "./files/panel-state";
export { FileArea, WithFilePanel } from "./files/with-file-panel";
export { AgentQueues } from "./queue/agent-queues";
export { agentTrayOf } from "./sending/agent-message";
