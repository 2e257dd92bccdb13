/**
 * `npm run release`: builds what a person unpacks, and the files of the update server. `RIZIRO_RELEASE_KEY` names the
 * file with the private key; without one the release does not update itself.
 */
import { readFileSync } from "node:fs";
import { rm, stat } from "node:fs/promises";
import path from "node:path";
import { openInstallation } from "@riziro/storage/installation";
import { isForEverybody } from "@riziro/shared/releases";
import changelog from "../../shipped/CHANGELOG.json";
import { version } from "../../package.json";
import { projectFolder } from "../setup/project.mjs";
import { packFolder, publicKeyOf, writeFeed } from "./feed";
import { stageInstallation, thisPlatform } from "./stage";

const keyFile = process.env.RIZIRO_RELEASE_KEY;
const privateKey = keyFile ? readFileSync(keyFile, "utf8") : undefined;
const notes = changelog.releases.find((release) => release.version === version)!;
/**
 * A key alone is not enough: a version that isForEverybody turns down still gets its public key
 * into the installation, but no feed is written.
 */
const offersUpdate = privateKey !== undefined && isForEverybody(version);

const output = path.join(projectFolder, "dist/release");
const folder = path.join(output, "Riziro");
// Emptied first, so that nothing of an earlier run is packed along. The feed beside it stays, and
// writeFeed keeps the parts that lie there.
await rm(folder, { recursive: true, force: true });
const release = await stageInstallation(folder, {
  ...notes,
  publicKey: privateKey ? publicKeyOf(privateKey) : undefined,
});
/**
 * Lies beside the folder that is packed, not in it, so tar does not take in its own output.
 */
const archive = path.join(output, `riziro-${version}-${thisPlatform}.tar.gz`);
// Both only read the staged folder, so they can run side by side once stageInstallation is done.
// When no update is offered, `false` stands in the list, which Promise.all passes through.
await Promise.all([
  packFolder(archive, output, ["Riziro"]),
  offersUpdate && writeFeed(path.join(output, "feed"), openInstallation(folder).folderOf(version), release, privateKey),
]);
const megabytes = Math.round((await stat(archive)).size / 1024 / 1024);
console.log(`安装包：${path.relative(projectFolder, archive)}（${megabytes} MB），解压后运行其中的 riziro。`);
if (process.platform === "darwin") {
  console.log("请告诉下载的人在终端里用 tar -xf 解压：用“访达”解压的会被 macOS 拦下。");
}
console.log(
  offersUpdate
    ? "更新服务器的文件：dist/release/feed，整个文件夹上传即可。"
    : privateKey
      ? "预发布和内测版本只能手动安装，没有生成更新服务器的文件。"
      : "没有签名密钥，这个版本不能更新自己。用 openssl genpkey -algorithm ed25519 -out 密钥.pem 创建一个，再以 RIZIRO_RELEASE_KEY=密钥.pem 运行。",
);
