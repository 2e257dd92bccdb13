/** The official releases of the tunnel program. Nothing of them is used that does not match its official digest. */
import { createHash } from "node:crypto";
import { followRedirects, readWhole, type HttpClient } from "@riziro/desktop/network";
import * as z from "zod";
import { isVersion } from "./settings";

/**
 * 64 MiB, or 67,108,864 bytes. It limits both the size that a release states and the bytes read in
 * a download.
 */
export const MOST_ARCHIVE_BYTES = 64 * 1024 * 1024;
const MOST_LIST_BYTES = 16 * 1024 * 1024;
const DOWNLOAD_MS = 120_000;

/**
 * `digest` may be null or absent here; `officialArchive` then gives nothing for that file, without
 * making the whole release invalid.
 */
const releaseSchema = z.object({
  tag_name: z.string(),
  draft: z.boolean(),
  prerelease: z.boolean(),
  assets: z
    .array(
      z.object({
        name: z.string(),
        digest: z.string().nullish(),
        size: z.number(),
        browser_download_url: z.string(),
      }),
    )
    .default([]),
});
export type Release = z.infer<typeof releaseSchema>;

export interface Archive {
  name: string;
  url: string;
  sha256: string;
  size: number;
}
export interface ClientArchive extends Archive {
  version: string;
  /** The folder within it, and the program in that. */
  root: string;
  binary: string;
}

export interface ReleasePlaces {
  /** Lists them, and has each under `/tags/v…`. */
  list: string;
  /** Has the files of each under its tag. */
  downloads: string;
}

const systems: Readonly<Record<string, string>> = { win32: "windows", darwin: "darwin", linux: "linux" };
const processors: Readonly<Record<string, string>> = { x64: "amd64", arm64: "arm64", ia32: "386", arm: "arm" };
/**
 * The names in the server archives' file names. Each also needs its `uname` pattern in the
 * deployment script.
 */
export const serverProcessors = ["amd64", "arm64", "arm", "386"];

/**
 * `v1.2.3` gives `1.2.3`. A tag without the `v`, a draft, a prerelease or a tag that is no version
 * gives undefined.
 */
export function stableVersionOf({ tag_name, draft, prerelease }: Release): string | undefined {
  const version = tag_name.replace(/^v/, "");
  return !draft && !prerelease && tag_name.startsWith("v") && isVersion(version) ? version : undefined;
}

/** Undefined unless the file lies where the project has its own, with a digest. */
export function officialArchive(release: Release, name: string, downloads: string): Archive | undefined {
  const found = release.assets.find((asset) => asset.name === name);
  // Takes exactly 64 lowercase hexadecimal digits after `sha256:`, which is also how `download`
  // writes the digest that it compares.
  const sha256 = /^sha256:([\da-f]{64})$/.exec(found?.digest ?? "")?.[1];
  // Built from the known place and compared with the address in the release, so a file that the
  // release places elsewhere is not taken.
  const url = `${downloads}/${release.tag_name}/${name}`;
  const isSound =
    found && sha256 && found.browser_download_url === url && Number.isInteger(found.size) && found.size >= 1;
  return isSound && found.size <= MOST_ARCHIVE_BYTES ? { name, url, sha256, size: found.size } : undefined;
}

/**
 * For 1.2.3 on `linux` and `x64` it looks for `frp_1.2.3_linux_amd64.tar.gz` with `frpc` in it; on
 * `win32` it is a `.zip` with `frpc.exe`. A platform or processor missing from the tables throws
 * before the release is searched.
 */
export function selectClientArchive(release: Release, downloads: string, platform: string, processor: string) {
  const version = stableVersionOf(release);
  if (!version) throw new Error("只允许官方稳定版本");
  const [system, architecture] = [systems[platform], processors[processor]];
  if (!system || !architecture) throw new Error("当前平台/CPU 没有受支持的官方资产");
  const root = `frp_${version}_${system}_${architecture}`;
  const archive = officialArchive(release, root + (system === "windows" ? ".zip" : ".tar.gz"), downloads);
  if (!archive) throw new Error("官方资产缺少可信 SHA256 或与平台不匹配");
  return { ...archive, version, root, binary: system === "windows" ? "frpc.exe" : "frpc" } satisfies ClientArchive;
}

export function createReleases(http: HttpClient, places: ReleasePlaces) {
  async function ask(url: string): Promise<unknown> {
    const answer = await followRedirects(http, { url, headers: { accept: "application/json" } });
    if (answer.status !== 200) throw new Error(`官方 release 查询失败 ${answer.status}`);
    const { text } = await answer.readText(MOST_LIST_BYTES);
    return JSON.parse(text);
  }
  return {
    async versions(): Promise<string[]> {
      // The list is checked as a whole: one malformed release makes all of it invalid. Drafts and
      // prereleases are merely left out, and the rest keep the order of the answer.
      const { success, data } = z.array(releaseSchema).safeParse(await ask(`${places.list}?per_page=30`));
      if (!success) throw new Error("官方 release 元数据无效");
      return data.flatMap((release) => stableVersionOf(release) ?? []);
    },
    async of(version: string): Promise<Release> {
      const release = releaseSchema.parse(await ask(`${places.list}/tags/v${version}`));
      // The answer must carry the tag that was asked for, since file names and addresses are built
      // from it.
      if (release.tag_name !== `v${version}`) throw new Error("官方 release 版本不匹配");
      return release;
    },
    async download({ url, size, sha256 }: Archive): Promise<Buffer> {
      const answer = await followRedirects(http, { url, signal: AbortSignal.timeout(DOWNLOAD_MS) });
      if (answer.status !== 200) throw new Error(`下载失败 ${answer.status}`);
      // The limit holds while reading, whatever size was stated. The length is compared before the
      // digest, so a broken transfer is reported as incomplete and not as altered content.
      const bytes = await readWhole(answer, MOST_ARCHIVE_BYTES, "下载过大");
      if (bytes.length !== size) throw new Error("下载不完整");
      if (createHash("sha256").update(bytes).digest("hex") !== sha256) throw new Error("下载内容与官方 SHA256 不一致");
      return bytes;
    },
  };
}
