import type { LookupAddress } from "node:dns";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { PRIVATE_NETWORKS } from "@riziro/shared/networks";
import { HttpFailure } from "./http-failure";
import { isNameOfThisMachine } from "./this-machine";

const privateRanges = new BlockList();
for (const range of PRIVATE_NETWORKS) {
  const [network = "", bits] = range.split("/");
  privateRanges.addSubnet(network, Number(bits), isIP(network) === 6 ? "ipv6" : "ipv4");
}

/** Without brackets. Names are none of these. */
export function isPrivateAddress(host: string): boolean {
  const version = isIP(host);
  return version !== 0 && privateRanges.check(host, version === 6 ? "ipv6" : "ipv4");
}

/**
 * Some programs carry all that a machine sends, and answer for every name with such an address, which stands for it.
 * Where that leads is theirs to judge; no network has these addresses.
 */
const standIns = new BlockList();
standIns.addSubnet("198.18.0.0", 15);

/** The address in its normal form, when it is a web address that names neither this machine nor its own network. */
export function parseHttpUrl(text: string): string | undefined {
  const url = URL.parse(text);
  if (!url || !["http:", "https:"].includes(url.protocol)) return undefined;
  const host = url.hostname.replace(/^\[|\]$|\.$/g, "");
  const isPrivate = isIP(host)
    ? isPrivateAddress(host) || standIns.check(host)
    : isNameOfThisMachine(host) || /(^|\.)(local|internal|home\.arpa)$/.test(host);
  if (!isPrivate) return url.href;
  console.warn("[IPC] parseHttpUrl 拒绝本地/私有地址:", host);
  return undefined;
}

/** Finds only names that lead outside. A connection that looks its name up so goes where it was judged. */
export function publicOnly(lookup: LookupFunction): LookupFunction {
  return (name, options, done) =>
    lookup(name, { ...options, all: true }, (error, found) => {
      if (error) return done(error, "");
      const addresses = found as LookupAddress[];
      if (addresses.length === 0 || addresses.some(({ address }) => isPrivateAddress(address)))
        return done(insideFailure(name), "");
      if (options.all) return done(null, addresses);
      done(null, addresses[0]!.address, addresses[0]!.family);
    });
}

export const insideFailure = (name: string) =>
  new HttpFailure("inside", `${name} 指向本机、内网或保留地址，请求没有发送`);
