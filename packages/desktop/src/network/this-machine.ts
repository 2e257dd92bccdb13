import { hostname } from "node:os";

const OWN_ADDRESSES = /^(127(\.\d+){3}|0\.0\.0\.0|\[::1?\]|\[::ffff:7f[\da-f]{2}:[\da-f]+\])$/;
/** As the systems call themselves in their lists of hosts, besides what every browser knows. */
const USUAL_NAMES = /(^|\.)localhost$|^localhost[46]?\.localdomain[46]?$|^localhost[46]$|^ip6-(localhost|loopback)$/;

/** Whoever else looks such a name up finds themselves: so it is never asked of a proxy. */
export function isNameOfThisMachine(host: string): boolean {
  const name = host.toLowerCase().replace(/\.$/, "");
  return USUAL_NAMES.test(name) || name === hostname().toLowerCase();
}

/** Whether the address leads to the machine that we run on, wherever it is read. */
export function isOnThisMachine(url: string): boolean {
  const host = URL.parse(url)?.hostname ?? "";
  return OWN_ADDRESSES.test(host.replace(/\.$/, "")) || isNameOfThisMachine(host);
}
