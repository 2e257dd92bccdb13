import { randomBytes } from "node:crypto";
import { KeychainLocked, masterKeyFrom, type Keychain } from "../keychain";
import { sealingKeyBytes } from "../sealed-text";

const item = ["-s", "Riziro", "-a", "master-key"];
const notFound = 44;

export const macosKeychain: Keychain = {
  *masterKey() {
    const read = { command: "security", args: ["find-generic-password", ...item, "-w"] };
    let found = yield read;
    if (found.exitCode === notFound) {
      // The program reads the command from its input, so the key stands in no command line. It adds and never replaces.
      const key = randomBytes(sealingKeyBytes).toString("base64");
      yield { command: "security", args: ["-i"], input: `add-generic-password ${item.join(" ")} -w ${key}\n` };
      found = yield read;
    }
    if (found.exitCode === notFound) throw new Error("系统钥匙串没有保存 Riziro 的密钥");
    if (found.exitCode !== 0) throw new KeychainLocked();
    return masterKeyFrom(found.stdout);
  },
};
