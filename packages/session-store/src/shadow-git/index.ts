export { pathInside, shadowPathsOf, shadowRootsOf } from "./layout";
export * from "./records";
export { openShadowRepository, type LocatedFile, type ShadowGitRepository } from "./repository";
export { startShadowThread, type ShadowThread } from "./thread";
