import { lookup } from "node:dns/promises";
import type { LookupAddress } from "node:dns";
import { isNameOfThisMachine } from "@riziro/desktop/network";

const KEPT_MS = 30_000;
/** The system asks for few names at a time, so a page must not ask again and again for one that nobody knows. */
const FAILURE_KEPT_MS = 10_000;

export type FindAddresses = (host: string) => Promise<LookupAddress[]>;

/** Whatever else the system says of such a name. */
const thisMachine: LookupAddress[] = [
  { address: "127.0.0.1", family: 4 },
  { address: "::1", family: 6 },
];

/** The addresses of a host. One question at a time for each, and its answer holds for a moment. */
export function createNames(find: FindAddresses = (host) => lookup(host, { all: true })): FindAddresses {
  const answers = new Map<string, { addresses: Promise<LookupAddress[]>; until: number }>();
  return (host) => {
    if (isNameOfThisMachine(host)) return Promise.resolve(thisMachine);
    const now = performance.now();
    for (const [name, { until }] of answers) if (until < now) answers.delete(name);
    const known = answers.get(host);
    if (known) return known.addresses;
    const addresses = find(host);
    answers.set(host, { addresses, until: now + KEPT_MS });
    addresses.catch(() => answers.set(host, { addresses, until: performance.now() + FAILURE_KEPT_MS }));
    return addresses;
  };
}
