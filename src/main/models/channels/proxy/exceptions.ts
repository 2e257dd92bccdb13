/** What a system reaches without its proxy, such as a company's own services, written as in `NO_PROXY`. */
import { BlockList, isIP } from "node:net";

/** Windows' word for names without a dot. No other program knows it. */
export const SIMPLE_NAMES = "<local>";

/** Windows writes "10.*;*.corp.cn", macOS "169.254/16", and Linux ".corp.cn,10.0.0.0/8". */
export function readExceptions(list: string): string[] {
  const entries = list.toLowerCase().split(/[\s;,]+/);
  return entries.filter(Boolean).map((entry) => {
    const [, numbers, rest = "", bits] = /^(\d+(?:\.\d+){0,3})((?:\.\*)*)(?:\/(\d+))?$/.exec(entry) ?? [];
    if (!numbers || !(rest || bits)) return entry.replace(/^(\w+:\/\/)?\*?\.?(?=.)/, "");
    const given = numbers.split(".");
    return `${[...given, 0, 0, 0].slice(0, 4).join(".")}/${bits ?? given.length * 8}`;
  });
}

export function isExcepted(exceptions: readonly string[], url: string): boolean {
  const { host, hostname } = new URL(url);
  const address = isIP(hostname);
  return exceptions.some((entry) => {
    if (entry === "*") return true;
    if (entry === SIMPLE_NAMES) return !address && !/[.:]/.test(hostname);
    const [network, bits] = entry.split("/");
    if (bits) return address === 4 && isIP(network!) === 4 && isInNetwork(hostname, network!, Number(bits));
    return host === entry || `.${hostname}`.endsWith(`.${entry}`);
  });
}

function isInNetwork(address: string, network: string, bits: number): boolean {
  const range = new BlockList();
  range.addSubnet(network, Math.min(bits, 32));
  return range.check(address);
}
