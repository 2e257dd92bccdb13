import { generateKeyPairSync } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { openInstallation, type Installation } from "@riziro/storage/installation";
import type { Release } from "@riziro/shared/release-feed";
import { version as ownVersion } from "../../package.json";
import { publicKeyOf, writeFeed } from "../../tools/release/feed";
import { startUpdateServer, type UpdateServer } from "../../tools/release/serve";
import { stageInstallation, stageProgram } from "../../tools/release/stage";
import { projectFolder } from "../../tools/setup/project.mjs";
import { addressesFile } from "../../tools/testing/addresses-file";

/** As a person has it who has unpacked a release, with an update server on this machine. */
interface InstalledRelease {
  installation: Installation;
  server: UpdateServer;
  environment: Record<string, string>;
  /**
   * The same program under another number, which is enough to tell them apart. A broken one fails while it starts, or
   * its page does.
   */
  offer(version: string, options?: { notes?: string; breaks?: "start" | "page" }): Promise<void>;
  remove(): Promise<void>;
}

export async function installRelease(): Promise<InstalledRelease> {
  // Beside the build, so that files can be links.
  const parent = path.join(projectFolder, "dist/e2e");
  mkdirSync(parent, { recursive: true });
  const folder = mkdtempSync(path.join(parent, "release-"));
  const feed = path.join(folder, "feed");
  const { privateKey } = generateKeyPairSync("ed25519");
  const key = privateKey.export({ type: "pkcs8", format: "pem" }).toString();
  const staged = { notes: "", date: "2026-01-01", publicKey: publicKeyOf(key) };
  const installed = await stageInstallation(path.join(folder, "Riziro"), { ...staged, version: ownVersion });
  const server = await startUpdateServer(feed);

  return {
    installation: openInstallation(path.join(folder, "Riziro")),
    server,
    environment: { RIZIRO_ADDRESSES: addressesFile({ updateFeeds: { domestic: server.url } }) },
    async offer(version, { notes = "", breaks } = {}) {
      const place = path.join(folder, version);
      const program = await stageProgram(place, version);
      renumber(place, version);
      if (breaks === "start") breakFeatures(place);
      if (breaks === "page") breakPage(place);
      const others = installed.parts.filter(({ entries }) => !entries.includes("dist"));
      const release: Release = { ...installed, version, notes, parts: [...others, program] };
      await writeFeed(feed, place, release, key, ({ id }) => id === program.id);
    },
    async remove() {
      await server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

function breakFeatures(folder: string): void {
  const main = path.join(folder, "dist/main");
  const features = readdirSync(main).find((name) => /^app-.*\.js$/.test(name))!;
  replaceFile(path.join(main, features), () => "throw new Error('broken');");
}

/** Its script has been lost on the way. */
const breakPage = (folder: string) =>
  replaceFile(path.join(folder, "dist/renderer/index.html"), (text) =>
    text.replace(/(<script type="module"[^>]* src=")[^"]*/, "$1/assets/lost.js"),
  );

/** The host's number. Pages are found by names that tell of their content, so a browser would not read changed ones again. */
function renumber(folder: string, version: string): void {
  const main = path.join(folder, "dist/main");
  for (const name of readdirSync(main).filter((each) => each.endsWith(".js"))) {
    replaceFile(path.join(main, name), (text) => text.replaceAll(`"${ownVersion}"`, `"${version}"`));
  }
}

/** Never in place: it is a link to the project's own. */
function replaceFile(file: string, change: (text: string) => string): void {
  const text = readFileSync(file, "utf8");
  const changed = change(text);
  if (changed === text) return;
  rmSync(file);
  writeFileSync(file, changed);
}
