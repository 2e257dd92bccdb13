/** Where phones find this desktop: at home, and from elsewhere if there is a way. */
import { networkInterfaces } from "node:os";
import { isIPv6 } from "node:net";
import { isDeepStrictEqual } from "node:util";
import {
  isPrivateLanHost,
  normalizeConnectionEndpoint,
  type ConnectionEndpoint,
  type ConnectionProfile,
} from "@riziro/shared/phone";

/** Bridges of virtual machines and containers have private addresses too, which no phone reaches. */
const VIRTUAL =
  /^(br-|veth|virbr|u?tun|tap|wg|zt|bridge\d|vmenet)|docker|vmnet|vmware|vbox|virtualbox|vEthernet|vpn|zerotier|tailscale/i;

/** Private addresses of this machine, those of real networks first. */
function lanAddresses(): string[] {
  const found = Object.entries(networkInterfaces()).flatMap(([name, addresses = []]) =>
    addresses.flatMap(({ address, family, internal }) =>
      !internal && family === "IPv4" && isPrivateLanHost(address) ? [{ address, isVirtual: VIRTUAL.test(name) }] : [],
    ),
  );
  return found.sort((a, b) => Number(a.isVirtual) - Number(b.isVirtual)).map(({ address }) => address);
}

/** On which addresses a service listens that is bound to `host`. */
export function addressesOf(host: string): string[] {
  return host === "0.0.0.0" || host === "::" ? lanAddresses() : [host];
}

export const socketUrl = (protocol: "ws" | "wss", host: string, port: number): string =>
  `${protocol}://${isIPv6(host) ? `[${host}]` : host}:${port}/ws`;

interface ProfilePorts {
  device(): Pick<ConnectionProfile, "deviceId" | "deviceName">;
  /** Where the service listens. */
  listening(): { host: string; port: number };
  /** Through the person's router, or through a tunnel. */
  publicEndpoints(): ConnectionEndpoint[];
}

export function createProfiles({ device, listening, publicEndpoints }: ProfilePorts) {
  let last: ConnectionProfile | undefined;

  return function currentProfile(): ConnectionProfile {
    const { host, port } = listening();
    const reachable = addressesOf(host).find(isPrivateLanHost);
    const endpoints = [
      ...(reachable ? [normalizeConnectionEndpoint({ url: socketUrl("ws", reachable, port), scope: "lan" })] : []),
      ...publicEndpoints().map(normalizeConnectionEndpoint),
    ];
    if (endpoints.length === 0) endpoints.push({ url: socketUrl("ws", "127.0.0.1", port), scope: "lan" });
    const schemaVersion = endpoints.some((endpoint) => "trustMode" in endpoint) ? 2 : 1;
    const next = { schemaVersion, ...device(), endpoints, updatedAt: last?.updatedAt ?? Date.now() } as const;
    if (!last) return (last = next);
    // Phones keep the newest that they have seen, also when the clock went back.
    if (!isDeepStrictEqual(next, last)) last = { ...next, updatedAt: Math.max(Date.now(), last.updatedAt + 1) };
    return last;
  };
}
