/**
 * The key that this desktop shows to phones at an address of its own. Phones pin it, so it stays the same when the
 * address changes, and nothing but the person's own order replaces it.
 */
import { X509Certificate, createPrivateKey } from "node:crypto";
import { isIP } from "node:net";
import {
  createCertificate,
  createKey,
  daysLeftOf,
  hasOurKind,
  isValidAt,
  momentWithin,
  pinOf,
  SERVER_AUTH,
} from "@riziro/desktop/certificates";
import { KeychainWaiting, type SecretBox } from "@riziro/storage/secrets";
import * as z from "zod";
import { createKeyFile } from "./key-file";

export interface TlsIdentity {
  /** PEM, both. */
  cert: string;
  key: string;
  pin: string;
  publicIp: string;
}

/** Phones know the key, so another certificate costs nobody anything: it is a month old at most when the desktop starts. */
const [DAYS, LEAST_DAYS_LEFT] = [365, 335];

const stored = z.object({
  version: z.literal(1),
  cert: z.string(),
  encryptedKey: z.string().min(1),
  publicIp: z.string(),
});

export type TlsIdentityStore = ReturnType<typeof createTlsIdentityStore>;

export function createTlsIdentityStore(directory: string, { encryptToken, decryptToken }: SecretBox) {
  const refusals = { lost: "TLS 身份缺失，请显式轮换并重新扫码", open: "TLS 身份文件权限无效" };
  const file = createKeyFile({ directory, name: "identity.json", refusals });

  function read(): z.infer<typeof stored> | undefined {
    const text = file.read();
    return text === undefined ? undefined : explained(() => stored.parse(JSON.parse(text)));
  }
  /** Null when there has never been one. Its certificate may be over. */
  function load(): TlsIdentity | null {
    const found = read();
    if (!found) return null;
    return explained(() => {
      const at = momentWithin(new X509Certificate(found.cert), Date.now());
      return checkTlsIdentity({ ...found, key: decryptToken(found.encryptedKey) }, at);
    });
  }
  /** A certificate that was made while the clock was ahead counts only later. */
  function isFresh({ cert }: TlsIdentity): boolean {
    const now = Date.now();
    return isValidAt(new X509Certificate(cert), now) && daysLeftOf(cert, now) > LEAST_DAYS_LEFT;
  }

  return {
    load,
    /** With `force` it is a new key, and every phone has to scan again. */
    ensure(publicIp: string, force = false): TlsIdentity {
      if (!isIP(publicIp)) throw new Error("公网 IP 无效");
      const found = force ? null : load();
      if (found?.publicIp === publicIp && isFresh(found)) return found;
      return issue(publicIp, found?.key ?? createKey());
    },
    /**
     * The person gives the address again, because its certificate is damaged. The key stays if it can be read and
     * nobody else could.
     */
    renew(publicIp: string): TlsIdentity {
      if (!isIP(publicIp)) throw new Error("公网 IP 无效");
      let key: string | undefined;
      try {
        const found = read();
        key = found && decryptToken(found.encryptedKey);
      } catch (error) {
        if (error instanceof KeychainWaiting) throw error;
      }
      return issue(publicIp, key || createKey());
    },
  };

  function issue(publicIp: string, key: string): TlsIdentity {
    const addresses = [...new Set([publicIp, "127.0.0.1", "::1"])];
    const cert = createCertificate({ commonName: "Riziro Remote", days: DAYS, key, addresses });
    const identity = checkTlsIdentity({ cert, key, publicIp });
    file.write({ version: 1, cert, encryptedKey: encryptToken(key), publicIp });
    return identity;
  }
}

function explained<Value>(work: () => Value): Value {
  try {
    return work();
  } catch (cause) {
    if (cause instanceof KeychainWaiting) throw cause;
    throw new Error("TLS 身份损坏或过期，请显式轮换并重新扫码", { cause });
  }
}

export function checkTlsIdentity(given: Omit<TlsIdentity, "pin">, now = Date.now()): TlsIdentity {
  const { cert, key, publicIp } = given;
  const certificate = new X509Certificate(cert);
  const { publicKey, ca, keyUsage } = certificate;
  const isSound =
    isIP(publicIp) !== 0 &&
    !ca &&
    certificate.verify(publicKey) &&
    certificate.checkPrivateKey(createPrivateKey(key)) &&
    isValidAt(certificate, now) &&
    certificate.checkIP(publicIp) !== undefined &&
    keyUsage?.includes(SERVER_AUTH) &&
    hasOurKind(certificate);
  if (!isSound) throw new Error("TLS 身份损坏、过期或用途不符；请显式轮换并重新扫码");
  return { cert, key, publicIp, pin: pinOf(cert) };
}
