export { createSecretBox, KeychainWaiting, type SecretBox } from "./secret-box";
export { isEncryptedToken } from "./token-form";
