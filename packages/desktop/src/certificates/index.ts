/** Certificates of our own: for keys that others know by sight, so no authority has to vouch for them. */
import { createHash, createPublicKey, generateKeyPairSync, randomBytes, sign, X509Certificate } from "node:crypto";
import { isIP, SocketAddress } from "node:net";
import { bits, integer, objectId, octets, sequence, set, tagged, time, truth, utf8 } from "./der";

const DAY_MS = 86_400_000;
/** Clocks differ. */
const VALID_BEFORE_MS = 300_000;
const ECDSA_WITH_SHA256 = sequence(objectId("1.2.840.10045.4.3.2"));
export const SERVER_AUTH = "1.3.6.1.5.5.7.3.1";

interface CertificateOrder {
  commonName: string;
  days: number;
  /** PEM. */
  key: string;
  /** IP addresses and host names that it stands for. An authority has none. */
  addresses?: readonly string[];
  /** Without one it vouches for itself. */
  issuer?: { commonName: string; key: string };
}

export const createKey = (): string =>
  generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey.export({ type: "pkcs8", format: "pem" }) as string;

const publicKeyOf = (key: string) => createPublicKey(key).export({ type: "spki", format: "der" });
const distinguishedName = (commonName: string) => sequence(set(sequence(objectId("2.5.4.3"), utf8(commonName))));
const extension = (id: string, value: Uint8Array, isCritical = false) =>
  sequence(objectId(id), ...(isCritical ? [truth] : []), octets(value));

/** Gives PEM. */
export function createCertificate({ commonName, days, key, addresses, issuer }: CertificateOrder): string {
  const now = Date.now();
  const constraints = addresses ? sequence() : sequence(truth);
  // keyCertSign and cRLSign, or digitalSignature.
  const usage = addresses ? bits(Buffer.from([0x80]), 7) : bits(Buffer.from([0x06]), 1);
  const serial = randomBytes(16);
  serial[0]! |= 0x40;
  const content = sequence(
    tagged(0xa0, integer(Buffer.from([2]))),
    integer(serial),
    ECDSA_WITH_SHA256,
    distinguishedName(issuer?.commonName ?? commonName),
    sequence(time(now - VALID_BEFORE_MS), time(now + days * DAY_MS)),
    distinguishedName(commonName),
    publicKeyOf(key),
    tagged(
      0xa3,
      sequence(
        extension("2.5.29.19", constraints, true),
        extension("2.5.29.15", usage, true),
        ...(addresses
          ? [
              extension("2.5.29.37", sequence(objectId(SERVER_AUTH))),
              extension("2.5.29.17", sequence(...addresses.map(alternativeName))),
            ]
          : []),
      ),
    ),
  );
  const signature = sign("sha256", content, issuer?.key ?? key);
  const certificate = sequence(content, ECDSA_WITH_SHA256, bits(signature)).toString("base64");
  return `-----BEGIN CERTIFICATE-----\n${certificate.match(/.{1,64}/g)!.join("\n")}\n-----END CERTIFICATE-----\n`;
}

function alternativeName(address: string): Buffer {
  return isIP(address) ? tagged(0x87, addressBytes(address)) : tagged(0x82, Buffer.from(address));
}

function addressBytes(address: string): Buffer {
  if (isIP(address) === 4) return Buffer.from(address.split(".").map(Number));
  // In its standard form only the longest run of zeros is left out, and nothing is written as IPv4 but what is mapped.
  const standard = new SocketAddress({ address, family: "ipv6" }).address;
  const [head = "", tail] = new URL(`http://[${standard}]`).hostname.slice(1, -1).split("::");
  const groups = (text = "") => (text ? text.split(":") : []);
  const missing = 8 - groups(head).length - groups(tail).length;
  const all = [...groups(head), ...Array<string>(tail === undefined ? 0 : missing).fill("0"), ...groups(tail)];
  return Buffer.from(all.map((group) => group.padStart(4, "0")).join(""), "hex");
}

/** Of the kind that `createKey` makes. */
export const hasOurKind = ({ publicKey }: X509Certificate): boolean =>
  publicKey.asymmetricKeyDetails?.namedCurve === "prime256v1";

export const isValidAt = ({ validFromDate, validToDate }: X509Certificate, now: number): boolean =>
  validFromDate.getTime() <= now && now < validToDate.getTime();

/** For judging all of a certificate but its age. */
export const momentWithin = ({ validFromDate, validToDate }: X509Certificate, now: number): number =>
  Math.min(Math.max(now, validFromDate.getTime()), validToDate.getTime() - 1);

/** Negative when it is over. */
export const daysLeftOf = (certificate: string, now = Date.now()): number =>
  (new X509Certificate(certificate).validToDate.getTime() - now) / DAY_MS;

/** By this others recognise the key, whatever certificate it comes in. */
export const pinOf = (certificate: string | Uint8Array): string =>
  `sha256/${keyDigestOf(new X509Certificate(certificate)).toString("base64")}`;

export const keyDigestOf = ({ publicKey }: X509Certificate): Buffer =>
  createHash("sha256")
    .update(publicKey.export({ type: "spki", format: "der" }))
    .digest();
