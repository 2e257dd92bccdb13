export { CapabilityDataState } from "./capability-data-state";
export { PromoteToGlobalDialog } from "./promote-to-global-dialog";
export { SectionActions, SectionActionsPlace } from "./section-actions";
export { useCapabilityData, type CapabilityData } from "./use-capability-data";
export { useTeamNote } from "./use-team-note";
export { WorkspaceMultiPicker } from "./workspace-multi-picker";
export { CapabilityCard, CardControl } from "./capability-card";
