/** Which addresses lead to this machine or into somebody's own network, and never to the public web. */

export const PRIVATE_NETWORKS = [
  "0.0.0.0/8",
  "10.0.0.0/8",
  // Networks that join somebody's machines over the internet use it too.
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/24",
  "192.168.0.0/16",
  "224.0.0.0/3",
  "::/96",
  "64:ff9b:1::/48",
  "fc00::/7",
  "fe80::/9",
  "ff00::/8",
] as const;

const numberOf = (address: string) => address.split(".").reduce((sum, part) => sum * 256 + Number(part), 0);
const ranges = PRIVATE_NETWORKS.filter((network) => network.includes(".")).map((network) => {
  const [start = "", bits] = network.split("/");
  return { start: numberOf(start), size: 2 ** (32 - Number(bits)) };
});

/** For pages, which have no other way to tell. Takes an address of four numbers; anything else is none of these. */
export function isPrivateAddress(host: string): boolean {
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(host)) return false;
  const address = numberOf(host);
  return ranges.some(({ start, size }) => address >= start && address < start + size);
}
