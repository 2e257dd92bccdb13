/** Installers whose checksums their makers have published. A newer version needs the checksum of that version. */
import type { InstallerEntry } from "@riziro/shared/messages";

/**
 * Goes into the file name and the end of the address, but the release folder v2.56.0.windows.3 is
 * written out below. A new version means changing both, and the checksums with them.
 */
const GIT = "2.56.0.3";
const gitForWindows = (arch: string, file: string, sha256: string): InstallerEntry => ({
  id: "git-for-windows",
  platform: "win32",
  arch,
  version: GIT,
  filename: `Git-${GIT}-${file}.exe`,
  downloadUrl: `https://github.com/git-for-windows/git/releases/download/v2.56.0.windows.3/Git-${GIT}-${file}.exe`,
  sha256,
});

/**
 * Keeps its leading v because folder and file names carry it; the entry's own version drops it and
 * reads 22.23.4.
 */
const NODE = "v22.23.4";
/**
 * Here file brings its own separator: "-x64.msi" gives node-v22.23.4-x64.msi, and ".pkg" gives
 * node-v22.23.4.pkg.
 */
const node = (platform: string, arch: string, file: string, sha256: string): InstallerEntry => ({
  id: "nodejs",
  platform,
  arch,
  version: NODE.slice(1),
  filename: `node-${NODE}${file}`,
  downloadUrl: `https://nodejs.org/dist/${NODE}/node-${NODE}${file}`,
  sha256,
});

/** One package serves both kinds of processors. */
const NODE_FOR_MAC = "2095e4e478f01cfc1cd3784482bbb5bc67feab9bb21336b8934718bfc0f3b435";

/**
 * Lookups need an exact arch, so the shared Mac package is entered once for each.
 */
export const builtInInstallers: readonly InstallerEntry[] = [
  gitForWindows("x64", "64-bit", "dc6d3db061999136e139f31376c5582a9ed6f36a4ea12f15e54ad7fa2bfc0bf2"),
  gitForWindows("arm64", "arm64", "53cfe6358a1f0573c8c777c9ad71151df8f29986759c689c7b8a5cbb84cca495"),
  node("win32", "x64", "-x64.msi", "ca9303d3a12e8bec6de829fcb7812fc776930e0ce5c030328a24984ef928427e"),
  node("win32", "arm64", "-arm64.msi", "49edbb15812c13efa061c2c76b06944425f3711454845e78b625a8e865a45327"),
  node("darwin", "x64", ".pkg", NODE_FOR_MAC),
  node("darwin", "arm64", ".pkg", NODE_FOR_MAC),
];
