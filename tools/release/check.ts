/** Before the build, which takes minutes. */
import { readFileSync } from "node:fs";
import path from "node:path";
import { version } from "../../package.json";
import changelog from "../../shipped/CHANGELOG.json";
import { projectFolder } from "../setup/project.mjs";
import { faultsOf } from "./faults";

const keyFile = process.env.RIZIRO_RELEASE_KEY;
/**
 * A version missing from the changelog leaves `notes` undefined, which faultsOf reports like blank
 * notes.
 */
const faults = faultsOf({
  version,
  notes: changelog.releases.find((release) => release.version === version)?.notes,
  addresses: readFileSync(path.join(projectFolder, "shipped/addresses.json"), "utf8"),
  privateKey: keyFile ? readFileSync(keyFile, "utf8") : undefined,
});
// All that faultsOf returned is listed at once, and exit code 1 stops a build chained behind this
// with `&&`.
if (faults.length > 0) {
  console.error(["没有生成安装包：", ...faults.map((fault) => `- ${fault}`)].join("\n"));
  process.exit(1);
}
