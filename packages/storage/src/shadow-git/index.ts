export { DISK_TICK_MS } from "./attribution";
export type { LocatedFile, Sighting, TurnEvidence, WritingCall } from "./attribution";
export { filesInCode } from "./code-files";
export { readCommandEffects, type CommandEffects } from "./command-effects";
export { shadowPathsOf, shadowRootsOf } from "./layout";
export type * from "./records";
export { openShadowRepository, type TurnHeading } from "./repository";
export { DEFAULT_LIMITS } from "./walk";
export { startShadowThread, type ShadowThread } from "./thread";
