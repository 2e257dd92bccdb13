export { chooseConfigRoot, type ConfigRoot } from "./config-root";
export { assertReadableData, markDataFormat } from "./data-format";
export { acquireCoreExecutionLock } from "./execution-lock";
export { moveFormerRoot } from "./former-root";
export { layoutOf, resolveSessionStorePaths, type ConfigLayout, type SessionStorePaths } from "./layout";
export { assertProjectSessionPathInside } from "./project-session-path";
export {
  findProjectServerSettings,
  findSecretPlaces,
  getProtectedCredentialPaths,
  isServerSettings,
} from "./credential-paths";
export { placeOf, rootPlaces, type PlaceKind, type RootPlace } from "./places";
