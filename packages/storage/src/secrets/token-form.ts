/** How secrets are written down. No other text of ours begins like this, and base64 has no colon. */
export const KEYCHAIN_PREFIX = "riziross1:";
export const INSTALLATION_PREFIX = "rizirov1:";

type TokenForm =
  { kind: "empty" | "plain" | "other-version" | "unknown" } | { kind: "keychain" | "installation"; bytes: Buffer };

export function formOf(stored: string): TokenForm {
  if (stored === "") return { kind: "empty" };
  if (stored.startsWith(INSTALLATION_PREFIX)) return encrypted("installation", stored, INSTALLATION_PREFIX);
  if (stored.startsWith(KEYCHAIN_PREFIX)) return encrypted("keychain", stored, KEYCHAIN_PREFIX);
  if (/^riziro(v|ss)/.test(stored)) return { kind: "other-version" };
  if (isBareKeychainText(stored)) return encrypted("keychain", stored, "");
  // Early versions stored keys as they were typed: one word of printable characters.
  if (/^[!-~]+$/.test(stored)) return { kind: "plain" };
  return { kind: "unknown" };
}

export function isEncryptedToken(stored: string): boolean {
  const { kind } = formOf(stored);
  return kind === "keychain" || kind === "installation";
}

function encrypted(kind: "keychain" | "installation", stored: string, prefix: string): TokenForm {
  return { kind, bytes: Buffer.from(stored.slice(prefix.length), "base64") };
}

/** Base64 of what the systems' key stores return: a version mark or, on Windows, the head of a protected blob. */
function isBareKeychainText(stored: string): boolean {
  if (stored.length < 24 || stored.length % 4 !== 0 || !/^[A-Za-z0-9+/]+={0,2}$/.test(stored)) return false;
  const bytes = Buffer.from(stored, "base64");
  return /^v1[01]$/.test(bytes.toString("latin1", 0, 3)) || bytes.toString("hex", 0, 8) === "01000000d08c9ddf";
}
