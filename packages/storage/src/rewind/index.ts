export { type FileVersion, type RewindRecoveryManifest } from "./records";
export { createRewindStore, type RewindStore } from "./rewind-store";
