export { chooseConfigRoot, moveFormerRoot } from "./config-root";
export { assertReadableData, markDataFormat } from "./data-format";
export { layoutOf, resolveSessionStorePaths, type ConfigLayout, type SessionStorePaths } from "./layout";
export { createRootOwnership, type RootOwnership } from "./ownership";
export { assertProjectSessionPathInside } from "./project-session-path";
export { findProjectServerSettings, findSecretPlaces, isServerSettings } from "./credential-paths";
export { rootPlaceOf, rootPlaces, type RootPlace } from "./places";
export { isProcessAlive } from "../process-life";
