/** What an update server offers: the packed parts of a release, and one signed file that names them. */
import { spawn } from "node:child_process";
import { createPrivateKey, createPublicKey, sign } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, rename, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { tarProgram } from "@riziro/desktop/processes";
import { hashFile } from "@riziro/storage/files";
import { feedFileFor, type OfferedRelease, type Release, type ReleasePart } from "@riziro/shared/release-feed";

/** The key of the installed versions, which know those after them by it. */
export const publicKeyOf = (privateKey: string): string =>
  createPublicKey(createPrivateKey(privateKey)).export({ type: "spki", format: "der" }).toString("base64");

/** Parts that lie there already are left as they are. `isOffered` leaves some out, that every installation has. */
export async function writeFeed(
  folder: string,
  versionFolder: string,
  release: Release,
  privateKey: string,
  isOffered = (_: ReleasePart) => true,
): Promise<void> {
  await mkdir(path.join(folder, "parts"), { recursive: true });
  const packages: OfferedRelease["packages"] = {};
  const pack = async ({ id, entries }: ReleasePart) => {
    const file = `parts/${id}.tar.gz`;
    const target = path.join(folder, file);
    if (!existsSync(target)) {
      await packFolder(`${target}.part`, versionFolder, entries);
      await rename(`${target}.part`, target);
    }
    packages[id] = { file, bytes: (await stat(target)).size, sha512: await hashFile(target, "sha512") };
  };
  await Promise.all(release.parts.filter(isOffered).map(pack));
  const offer = JSON.stringify({ release, packages } satisfies OfferedRelease);
  const signature = sign(null, Buffer.from(offer), createPrivateKey(privateKey)).toString("base64");
  // Last, so that nobody is led to what is not there yet.
  await writeFile(path.join(folder, feedFileFor(release.platform)), JSON.stringify({ offer, signature }));
}

export async function packFolder(target: string, folder: string, entries: readonly string[]): Promise<void> {
  const args = ["-czf", path.relative(folder, target), ...entries];
  const tar = spawn(tarProgram(), args, { cwd: folder, stdio: "inherit" });
  const [code] = (await once(tar, "exit")) as [number | null];
  if (code !== 0) throw new Error(`无法打包 ${target}`);
}
