export { createSecretBox, KeychainWaiting, type SecretBox, type SecureStorage } from "./secret-box";
export { isEncryptedToken } from "./token-form";
