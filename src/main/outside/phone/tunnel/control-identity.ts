/** The small authority with which the tunnel program knows the person's server, and the server's own certificate. */
import { createPrivateKey, X509Certificate } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { isIP } from "node:net";
import { join } from "node:path";
import {
  createCertificate,
  createKey,
  daysLeftOf,
  hasOurKind,
  isValidAt,
  momentWithin,
  SERVER_AUTH,
} from "@riziro/desktop/certificates";
import { atomicWriteFileSync } from "@riziro/storage/files";
import { KeychainWaiting, type SecretBox } from "@riziro/storage/secrets";
import * as z from "zod";
import { createKeyFile } from "../certificates/key-file";

/** So long before its end the person is asked to deploy another certificate. */
const WARNING_DAYS = 45;
export const OWN_CA = "own-ca.crt";
const AUTHORITY = "Riziro FRP Control CA";

export interface ControlMaterial {
  serverAddr: string;
  /** PEM, all four. */
  caCert: string;
  caKey: string;
  serverCert: string;
  serverKey: string;
}

const stored = z.object({
  version: z.literal(1),
  serverAddr: z.string(),
  caCert: z.string(),
  encryptedCaKey: z.string().min(1),
  serverCert: z.string(),
  encryptedServerKey: z.string().min(1),
});

const normalized = (address: string) => address.trim().toLowerCase();

export function createControlIdentity(directory: string, { encryptToken, decryptToken }: SecretBox) {
  const refusals = { lost: "FRP 控制身份缺失，请重新生成配置", open: "FRP 控制身份文件权限无效" };
  const file = createKeyFile({ directory, name: "control.json", refusals });
  const caCertPath = join(directory, "ca.crt");
  const ownCaPath = join(directory, OWN_CA);

  /** `isForServer`: its certificate may be over, since another one takes its place. */
  function load(isForServer = false): ControlMaterial | null {
    const text = file.read();
    if (text === undefined) return null;
    try {
      const { serverAddr, caCert, serverCert, ...keys } = stored.parse(JSON.parse(text));
      const caKey = decryptToken(keys.encryptedCaKey);
      const serverKey = decryptToken(keys.encryptedServerKey);
      const material = { serverAddr, caCert, caKey, serverCert, serverKey };
      checkControlMaterial(
        material,
        isForServer ? momentWithin(new X509Certificate(serverCert), Date.now()) : Date.now(),
      );
      if (readFileSync(caCertPath, "utf8") !== caCert) throw new Error("ca.crt 已被更改");
      return material;
    } catch (cause) {
      if (cause instanceof KeychainWaiting) throw cause;
      throw new Error("FRP 控制身份损坏或过期，请重新生成配置", { cause });
    }
  }

  return {
    caCertPath,
    /** By which the server is known: whoever keeps its certificates themselves has put their authority there. */
    trustedCaPath: () => (existsSync(ownCaPath) ? ownCaPath : caCertPath),
    hasMaterial: file.exists,
    load,
    /** In whole days; undefined as long as that is no matter. */
    serverDaysLeft(): number | undefined {
      try {
        const text = file.read();
        if (text === undefined) return undefined;
        const days = Math.floor(daysLeftOf(stored.parse(JSON.parse(text)).serverCert));
        return days < WARNING_DAYS ? days : undefined;
      } catch {
        return undefined; // said when it is used
      }
    },
    /**
     * Another address only takes another certificate; `force` replaces the authority too. The server gets a new one before
     * its own ends, and the tunnel program, which knows the authority, gets on with both.
     */
    ensure(given: string, { force = false, isForServer = false } = {}): ControlMaterial {
      const serverAddr = normalized(given);
      const before = force ? null : load(isForServer);
      const isFresh = before && (!isForServer || daysLeftOf(before.serverCert) > WARNING_DAYS);
      if (isFresh && before.serverAddr === serverAddr) return before;
      const caKey = before?.caKey ?? createKey();
      const caCert = before?.caCert ?? createCertificate({ commonName: AUTHORITY, days: 3650, key: caKey });
      const serverKey = before?.serverKey ?? createKey();
      const serverCert = createCertificate({
        commonName: "Riziro FRP Control",
        days: 825,
        key: serverKey,
        addresses: [serverAddr],
        issuer: { commonName: AUTHORITY, key: caKey },
      });
      const material = { serverAddr, caCert, caKey, serverCert, serverKey };
      checkControlMaterial(material);
      const keys = { encryptedCaKey: encryptToken(caKey), encryptedServerKey: encryptToken(serverKey) };
      atomicWriteFileSync(caCertPath, caCert, 0o600);
      file.write({ version: 1, serverAddr, caCert, serverCert, ...keys });
      return material;
    },
  };
}

function checkControlMaterial(material: ControlMaterial, now = Date.now()): void {
  const require = (isSo: unknown, refusal: string) => {
    if (!isSo) throw new Error(refusal);
  };
  const ca = parsed(material.caCert, "FRP 控制 CA 损坏");
  require(ca.ca, "FRP 控制 CA 不是 CA 证书");
  require(ca.checkPrivateKey(createPrivateKey(material.caKey)), "FRP 控制 CA 私钥不匹配");
  require(hasOurKind(ca), "FRP 控制 CA 密钥类型无效");
  require(isValidAt(ca, now), "FRP 控制 CA 已过期");

  const server = parsed(material.serverCert, "FRP server 证书损坏");
  require(!server.ca, "FRP server 证书不能是 CA");
  require(server.checkPrivateKey(createPrivateKey(material.serverKey)), "FRP server 私钥不匹配");
  require(server.verify(ca.publicKey), "FRP server 证书不是由本地控制 CA 签发");
  require(server.keyUsage?.includes(SERVER_AUTH), "FRP server 证书用途不是 serverAuth");
  require(hasOurKind(server), "FRP server 证书 密钥类型无效");
  require(isValidAt(server, now), "FRP server 证书已过期");
  const address = normalized(material.serverAddr);
  require(server.subjectAltName?.split(", ").length === 1, "FRP server 证书 SAN 必须唯一匹配服务器地址");
  if (isIP(address)) require(server.checkIP(address), "FRP server 证书 IP SAN 与服务器地址不匹配");
  else require(server.checkHost(address, { subject: "never" }), "FRP server 证书 DNS SAN 与服务器地址不匹配");
}

function parsed(certificate: string, refusal: string): X509Certificate {
  try {
    return new X509Certificate(certificate);
  } catch (cause) {
    throw new Error(refusal, { cause });
  }
}
