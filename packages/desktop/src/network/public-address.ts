import type { LookupAddress } from "node:dns";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { HttpFailure } from "./http-failure";
import { isNameOfThisMachine } from "./this-machine";

const privateRanges = new BlockList();
for (const range of [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/24",
  "192.168.0.0/16",
  "198.18.0.0/15",
  "224.0.0.0/3",
  "::/96",
  "64:ff9b:1::/48",
  "fc00::/7",
  "fe80::/9",
  "ff00::/8",
]) {
  const [network = "", bits] = range.split("/");
  privateRanges.addSubnet(network, Number(bits), isIP(network) === 6 ? "ipv6" : "ipv4");
}

/** The address in its normal form, when it is a web address that names neither this machine nor its own network. */
export function parseHttpUrl(text: string): string | undefined {
  const url = URL.parse(text);
  if (!url || !["http:", "https:"].includes(url.protocol)) return undefined;
  const host = url.hostname.replace(/^\[|\]$|\.$/g, "");
  const version = isIP(host);
  const isPrivate = version
    ? privateRanges.check(host, version === 6 ? "ipv6" : "ipv4")
    : isNameOfThisMachine(host) || /(^|\.)(local|internal|home\.arpa)$/.test(host);
  if (!isPrivate) return url.href;
  console.warn("[IPC] parseHttpUrl 拒绝本地/私有地址:", host);
  return undefined;
}

/**
 * Some programs carry all that a machine sends, and answer for every name with an address that stands for it. Where that
 * leads is theirs to judge; no network has such addresses.
 */
const standIns = new BlockList();
standIns.addSubnet("198.18.0.0", 15);

const leadsOutside = ({ address, family }: LookupAddress): boolean => {
  const version = family === 6 ? "ipv6" : "ipv4";
  return !privateRanges.check(address, version) || standIns.check(address, version);
};

/** Finds only names that lead outside. A connection that looks its name up so goes where it was judged. */
export function publicOnly(lookup: LookupFunction): LookupFunction {
  return (name, options, done) =>
    lookup(name, { ...options, all: true }, (error, found) => {
      if (error) return done(error, "");
      const addresses = found as LookupAddress[];
      if (addresses.length === 0 || !addresses.every(leadsOutside)) return done(insideFailure(name), "");
      if (options.all) return done(null, addresses);
      done(null, addresses[0]!.address, addresses[0]!.family);
    });
}

export const insideFailure = (name: string) =>
  new HttpFailure("inside", `${name} 指向本机、内网或保留地址，请求没有发送`);
