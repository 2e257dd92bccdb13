import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";

/**
 * A keychain for a machine that has none, as Linux offers it: the program "secret-tool", which keeps one key in `folder`.
 * Gives the PATH with which it is found.
 */
export function provideKeychain(folder: string, programs = process.env.PATH): string {
  mkdirSync(folder, { recursive: true });
  const program = `#!${process.execPath}
const fs = require("node:fs");
const item = ${JSON.stringify(path.join(folder, "item"))};
if (process.argv[2] === "store") fs.writeFileSync(item, fs.readFileSync(0, "utf8"));
else if (fs.existsSync(item)) console.log("[/1]\\nsecret = " + fs.readFileSync(item, "utf8").trim() + "\\ncreated = 2026-01-01");
`;
  writeFileSync(path.join(folder, "secret-tool"), program, { mode: 0o755 });
  return [folder, programs].join(path.delimiter);
}
