export { createSecretBox, type SecretBox, type SecureStorage } from "./secret-box";
export { isEncryptedToken } from "./token-form";
