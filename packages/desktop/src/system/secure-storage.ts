import { UnavailableError, type SecureStorage } from "../runtime";
import { KeychainLocked, takeSteps, takeStepsNow, type Keychain } from "./keychain";
import { sealText, unsealText } from "./sealed-text";

/** The host stands still for so long at most, once, when it first needs a secret. */
const nowLimitMs = 4_000;
const userLimitMs = 3 * 60_000;
const retryAfterMs = 60_000;

/**
 * The system's keychain guards one random master key; it is asked for when the first secret is needed, and everything
 * after that happens here. While the user is asked to unlock the keychain, secrets are unavailable and nobody waits.
 */
export function createSecureStorage(keychain: Keychain): SecureStorage & { whyUnavailable(): string | undefined } {
  let masterKey: Uint8Array | undefined;
  let failure: { why: string; at: number } | undefined;
  let asksUser = false;
  let hasAskedUser = false;

  function fail(error: unknown): void {
    failure = { why: error instanceof Error ? error.message : String(error), at: Date.now() };
  }

  function whyUnavailable(): string | undefined {
    if (masterKey) return undefined;
    const isRecent = failure !== undefined && Date.now() - failure.at < retryAfterMs;
    if (asksUser || isRecent) return failure?.why;
    try {
      masterKey = takeStepsNow(keychain.masterKey(false), nowLimitMs);
      return undefined;
    } catch (error) {
      fail(error);
      if (error instanceof KeychainLocked && !hasAskedUser) void askUser();
      return failure?.why;
    }
  }

  async function askUser(): Promise<void> {
    hasAskedUser = true;
    asksUser = true;
    try {
      masterKey = await takeSteps(keychain.masterKey(true), userLimitMs);
    } catch (error) {
      fail(error);
    } finally {
      asksUser = false;
    }
  }

  function key(): Uint8Array {
    const why = whyUnavailable();
    if (!masterKey) throw new UnavailableError("secure-storage", why ?? "系统钥匙串不可用");
    return masterKey;
  }

  return {
    isAvailable: () => whyUnavailable() === undefined,
    encrypt: (text) => sealText(key(), text),
    decrypt: (bytes) => unsealText(key(), bytes),
    whyUnavailable,
  };
}
