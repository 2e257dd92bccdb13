export { readCommandWords, type CommandWords } from "./command-words";
export { shadowPathsOf, shadowRootsOf } from "./layout";
export type * from "./records";
export { settleInterruptedRestore } from "./restore";
export type { RestoreOrder } from "./restore-plan";
export { openShadowRepository, type TurnHeading } from "./repository";
export { DISK_TICK_MS, type LocatedFile, type Sighting, type TurnEvidence, type WritingCall } from "./writing-calls";
export { DEFAULT_LIMITS, isMadeAnew } from "./walk";
export { startShadowThread, type ShadowThread } from "./thread";
