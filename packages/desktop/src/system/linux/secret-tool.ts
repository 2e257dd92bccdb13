import { randomBytes } from "node:crypto";
import { findProgram, type ProcessResult } from "../../processes";
import { KeychainLocked, masterKeyFrom, type Keychain, type KeychainCall } from "../keychain";
import { sealingKeyBytes } from "../sealed-text";

const attributes = ["application", "riziro", "purpose", "master-key"];

export const secretTool: Keychain = {
  *masterKey(mayAskUser) {
    if (!findProgram("secret-tool")) {
      throw new Error("缺少访问系统钥匙串的程序，请安装 secret-tool（软件包 libsecret-tools 或 libsecret）。");
    }
    // Without "--unlock" nobody is asked: a locked item is listed without its secret.
    const list = (...options: string[]): KeychainCall => ({
      command: "secret-tool",
      args: ["search", "--all", ...options, ...attributes],
    });
    let [item] = itemsIn(yield list());
    if (item && !item.secret && mayAskUser) [item] = itemsIn(yield list("--unlock"));
    if (!item) {
      // An item of its own each time: whatever happens, no earlier key is ever replaced.
      const own = [...attributes, "id", randomBytes(8).toString("hex")];
      const input = randomBytes(sealingKeyBytes).toString("base64");
      checked(yield { command: "secret-tool", args: ["store", "--label=Riziro", ...own], input });
      [item] = itemsIn(yield list());
    }
    if (!item) throw new Error("系统钥匙串没有保存 Riziro 的密钥");
    if (!item.secret) throw new KeychainLocked();
    return masterKeyFrom(item.secret);
  },
};

/** The oldest first, so that everybody who reads several keys takes the same one. */
function itemsIn(result: ProcessResult): { secret: string | undefined; created: string }[] {
  const listed = checked(result)
    .stdout.split(/^\[.*\]$/m)
    .slice(1);
  const items = listed.map((text) => ({
    secret: /^secret = (.+)$/m.exec(text)?.[1],
    created: /^created = (.+)$/m.exec(text)?.[1] ?? "",
  }));
  return items.sort((a, b) => `${a.created} ${a.secret}`.localeCompare(`${b.created} ${b.secret}`));
}

function checked(result: ProcessResult): ProcessResult {
  if (result.exitCode === 0) return result;
  const [reason = ""] = result.stderr.trim().split("\n");
  throw new Error(`系统钥匙串不可用${reason && `：${reason.replace(/^secret-tool: /, "")}`}`);
}
