/*
 * Collects the reasons against a release as sentences for the person who builds it; an empty list
 * means that none was found. Notes and key are checked first, then the addresses are parsed, and
 * only if their schema accepts them are the single addresses and the update sources looked at.
 */
import { isOnThisMachine } from "@riziro/desktop/network";
import { isForEverybody } from "@riziro/shared/releases";
import { addressesSchema } from "../../src/main/addresses";
import { buildUpdateSources } from "../../src/main/application/updates/sources";
import { publicKeyOf } from "./feed";

interface Wanted {
  version: string;
  notes: string | undefined;
  /** What stands in `shipped/addresses.json`. */
  addresses: string;
  privateKey: string | undefined;
}

/** What would make a release useless that looks whole, and that nobody would notice before it is on other desks. */
export function faultsOf({ version, notes, addresses, privateKey }: Wanted): string[] {
  const faults: string[] = [];
  if (!notes?.trim()) faults.push(`shipped/CHANGELOG.json 里还没有 ${version} 的更新说明`);
  if (privateKey !== undefined && !isKey(privateKey)) faults.push("RIZIRO_RELEASE_KEY 指定的文件不是 ed25519 私钥");

  // `strict` turns a misspelt name into a fault instead of dropping it unseen. JSON that cannot be
  // parsed arrives as undefined and is refused here too.
  const read = addressesSchema.strict().safeParse(parsed(addresses));
  if (!read.success) {
    const [issue] = read.error.issues;
    // Without parsed data the checks below have nothing to work on, so the faults found so far go
    // back with the first issue.
    return [...faults, `shipped/addresses.json 无法使用：${issue!.path.join(".")} ${issue!.message}`.trim()];
  }
  for (const [name, text] of addressesIn(read.data)) {
    const reason = text && faultOfAddress(text, name === "relay" || name === "speech" ? "wss:" : "https:");
    if (reason) faults.push(`shipped/addresses.json 里的 ${name} 在别人的电脑上不能用：${text}（${reason}）`);
  }
  const { edition, updateFeeds: feeds } = read.data;
  const offersUpdates = privateKey !== undefined && isForEverybody(version);
  // Matters only with a key and a version for everybody; any other release gets no feed.
  if (offersUpdates && buildUpdateSources({ version, edition, feeds, override: undefined }).length === 0) {
    faults.push("指定了签名密钥，但 shipped/addresses.json 里没有更新服务器（updateFeeds），装好的版本收不到更新");
  }
  return faults;
}

function* addressesIn(fields: object, before = ""): Generator<[string, string]> {
  for (const [name, value] of Object.entries(fields) as [string, string | object][]) {
    if (["edition", "owner", "name"].includes(name)) continue;
    if (typeof value === "string") yield [before + name, value];
    else yield* addressesIn(value, `${before}${name}.`);
  }
}

function faultOfAddress(text: string, protocol: string): string | undefined {
  const url = URL.parse(text);
  if (!url) return "不是完整的地址";
  if (url.protocol !== protocol) return `应以 ${protocol}// 开头`;
  return isOnThisMachine(text) ? "指向本机" : undefined;
}

function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

function isKey(privateKey: string): boolean {
  // publicKeyOf throws on a text that holds no private key, which counts as a plain no.
  try {
    // A public key of another kind is longer.
    return Buffer.from(publicKeyOf(privateKey), "base64").length === 44;
  } catch {
    return false;
  }
}
