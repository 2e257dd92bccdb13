export { claimInstance, type InstanceClaim } from "./claim-instance";
export type { StartMessage } from "./start-message";
