import { UnavailableError, type SecureStorage } from "../runtime";
import { KeychainLocked, takeSteps, type Keychain } from "./keychain";
import { sealText, unsealText } from "./sealed-text";

const limitMs = 3 * 60_000;
const retryAfterMs = 60_000;

export interface SystemSecureStorage extends SecureStorage {
  /** Fetches the master key, so that it is there when the first secret is needed. Never rejects. */
  open(): Promise<void>;
  /** Stops waiting for the keychain. */
  close(): void;
}

/**
 * The system's keychain guards one random master key; everything after fetching it happens here. Nobody ever waits for
 * the keychain: while it is slow or locked, secrets are unavailable and say so.
 */
export function createSecureStorage(keychain: Keychain): SystemSecureStorage {
  const closing = new AbortController();
  let masterKey: Uint8Array | undefined;
  let fetching: Promise<void> | undefined;
  let failure: { error: Error; retryAt: number } | undefined;

  function fetchKey(mayAskUser: boolean): Promise<void> {
    const signal = AbortSignal.any([closing.signal, AbortSignal.timeout(limitMs)]);
    return (fetching ??= takeSteps(keychain.masterKey(mayAskUser), signal)
      .then(
        (key) => void (masterKey = key),
        (error: Error) => {
          // The user is asked to unlock it when a secret is needed, and not again at once after saying no.
          const waitsForNeed = error instanceof KeychainLocked && !mayAskUser;
          failure = { error, retryAt: waitsForNeed ? 0 : performance.now() + retryAfterMs };
        },
      )
      .finally(() => (fetching = undefined)));
  }

  function whyUnavailable(): string | undefined {
    if (masterKey) return undefined;
    if (performance.now() >= (failure?.retryAt ?? 0)) void fetchKey(failure?.error instanceof KeychainLocked);
    return failure?.error.message ?? "系统钥匙串还没有响应";
  }

  function key(): Uint8Array {
    const why = whyUnavailable();
    if (!masterKey) throw new UnavailableError("secure-storage", why!);
    return masterKey;
  }

  return {
    open: () => fetchKey(false),
    close: () => closing.abort(),
    isAvailable: () => whyUnavailable() === undefined,
    isWaiting: () => !masterKey && (!failure || failure.error instanceof KeychainLocked),
    encrypt: (text) => sealText(key(), text),
    decrypt: (bytes) => unsealText(key(), bytes),
    whyUnavailable,
  };
}
