export { PromoteToGlobalDialog } from "./promote-to-global-dialog";
export { WorkspaceMultiPicker } from "./workspace-multi-picker";
