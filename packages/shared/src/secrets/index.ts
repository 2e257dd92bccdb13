/** What counts as a secret, wherever one is hidden, left out, or warned of. */
export { holdsKey, withoutKeys } from "./keys";
export { isSecretFile } from "./secret-files";
export { turnServerKeys, withoutSecretFields } from "./server-keys";
