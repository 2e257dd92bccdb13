/** What the code that a phone scans says. Its keys are short, so that cameras can read it. */
import { isPin, type ConnectionEndpoint, type ConnectionProfile } from "./endpoint";
import { parseUrl } from "../parse-url";

interface PayloadFields {
  /** The desktop's id. */
  d: string;
  /** The computer's address at home. */
  h: string;
  /** The pairing code, which counts once. */
  c: string;
  /** Until when, in seconds. */
  x: number;
}

type PairingPayload =
  | ({ v: 2 } & PayloadFields)
  | ({
      v: 3;
      /** The computer's address from anywhere. */
      p: string;
      /** The pin of the key that it shows there. */
      k?: string;
    } & PayloadFields);

type EndpointsOf = Pick<ConnectionProfile, "deviceId" | "endpoints">;

export function buildPairingPayloadV2(profile: EndpointsOf, code: string, expiresAt: number): PairingPayload {
  const lan = urlOf(lanEndpointOf(profile), "ws:");
  if (!lan.port) throw new Error("连接端点无效");
  checkCode(code, expiresAt);
  return { v: 2, d: profile.deviceId, h: lan.host, c: code, x: Math.floor(expiresAt / 1000) };
}

export function buildPairingPayloadV3(profile: EndpointsOf, code: string, expiresAt: number): PairingPayload {
  const lanEndpoint = lanEndpointOf(profile);
  const endpoint = profile.endpoints.find(({ scope }) => scope === "public");
  if (!endpoint) throw new Error("缺少公网端点");
  const lan = urlOf(lanEndpoint, "ws:");
  if (!lan.port) throw new Error("连接端点无效");
  const { hostname, port } = urlOf(endpoint, "wss:");
  checkCode(code, expiresAt);
  const pin = "trustMode" in endpoint && endpoint.trustMode === "pinned" ? endpoint.pin : undefined;
  if (pin && !isPin(pin.value)) throw new Error("pin 无效");
  return {
    v: 3,
    d: profile.deviceId,
    h: lan.host,
    p: `${hostname}:${port || "443"}`,
    c: code,
    x: Math.floor(expiresAt / 1000),
    ...(pin && { k: pin.value }),
  };
}

function lanEndpointOf({ endpoints }: EndpointsOf): ConnectionEndpoint {
  const found = endpoints.find(({ scope, url }) => scope === "lan" && url.startsWith("ws://"));
  if (!found) throw new Error("缺少局域网端点");
  return found;
}

function urlOf(endpoint: ConnectionEndpoint, protocol: string) {
  const url = parseUrl(endpoint.url);
  const isPlain = url && url.protocol === protocol && url.pathname === "/ws" && !url.search && !url.username;
  if (!isPlain || url.password) throw new Error("连接端点无效");
  return url;
}

function checkCode(code: string, expiresAt: number): void {
  if (!/^[\da-f]{64}$/.test(code)) throw new Error("配对码无效");
  if (!Number.isSafeInteger(expiresAt) || expiresAt <= Date.now()) throw new Error("配对码已过期");
}
