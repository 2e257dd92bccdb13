import { readdir, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { realPathsOf } from "../files";
import { layoutOf } from "./layout";

const inHome = [
  ".ssh",
  ".gnupg",
  ".aws",
  ".azure",
  ".kube",
  ".docker",
  ".netrc",
  ".npmrc",
  ".config/gh",
  ".config/gcloud",
  "Library/Keychains",
  "Library/Application Support/Google/Chrome",
  "Library/Application Support/Firefox",
  "Library/Application Support/BraveSoftware",
  "Library/Application Support/Microsoft Edge",
  "Library/Cookies",
];

/** The same elsewhere: passwords of git and of packages' registries, keyrings, and what browsers are signed in with. */
const inOtherHomes = [
  ".git-credentials",
  ".config/git/credentials",
  ".pgpass",
  ".pypirc",
  ".cargo/credentials.toml",
  ".local/share/keyrings",
  ".mozilla",
  ".config/google-chrome",
  ".config/chromium",
  ".config/microsoft-edge",
  ".config/BraveSoftware",
  "AppData/Local/Google/Chrome",
  "AppData/Local/Microsoft/Edge",
  "AppData/Local/BraveSoftware",
  "AppData/Roaming/Mozilla",
];

/** Files and folders that hold keys and sign-ins. The list is the same on every system. */
function getProtectedCredentialPaths(configRoot: string, home: string): string[] {
  const { accountTokensPath, remoteTokenPath, channelsPath, sdkConfigDir } = layoutOf(configRoot);
  return [...inHome.map((path) => join(home, path)), accountTokensPath, remoteTokenPath, channelsPath, sdkConfigDir];
}

/** The servers of a workspace come with their keys. Takes a real path. */
export const isServerSettings = (path: string): boolean =>
  /[\\/](agent-workspaces[\\/][^\\/]+|\.riziro)[\\/]mcp(\.local)?\.json[^\\/]*$/i.test(path);

/** Those that lie in the folders of projects. */
export async function findProjectServerSettings(configRoot: string): Promise<string[]> {
  const list = await readFile(layoutOf(configRoot).agentWorkspacesIndexPath, "utf8").catch(() => "{}");
  // One that is damaged is somebody else's to tell.
  const roots = [...list.matchAll(/"rootPath"\s*:\s*("(?:[^"\\]|\\.)*")/g)].map(
    ([, path]) => JSON.parse(path!) as string,
  );
  const files = roots.flatMap((root) => ["mcp.json", "mcp.local.json"].map((name) => join(root, ".riziro", name)));
  return realPathsOf(files);
}

/** The real paths of those, and of the rest of what Riziro keeps secret. */
export async function findSecretPlaces(configRoot: string, home: string): Promise<string[]> {
  const places = [
    ...getProtectedCredentialPaths(configRoot, home),
    ...inOtherHomes.map((path) => join(home, path)),
    ...(await ownSecrets(configRoot)),
  ];
  return realPathsOf(places);
}

/** With the copies that lie beside them: backups, and damaged ones that were set aside. */
async function ownSecrets(root: string): Promise<string[]> {
  const layout = layoutOf(root);
  const files = [
    layout.channelsPath,
    layout.accountTokensPath,
    layout.remoteTokenPath,
    layout.remoteIdentityPath,
    layout.localCorePath,
    layout.installationSecretPath,
    layout.hostedAccountPath,
    layout.deviceIdentityPath,
    layout.proxySettingsPath,
    layout.chatToolsPath,
    layout.weChatConfigPath,
    layout.dingTalkConfigPath,
    layout.feishuConfigPath,
    layout.larkMcpConfigPath,
    layout.globalMcpServersPath,
  ];
  const copies = (await readdir(root).catch(() => [])).filter((name) =>
    files.some((file) => name.includes(basename(file))),
  );
  // The servers of a workspace come with their keys.
  const workspaces = await readdir(layout.agentWorkspacesDir).catch(() => []);
  const ofServers = workspaces.flatMap((slug) =>
    ["mcp.json", "mcp.json.bak"].map((name) => join(layout.agentWorkspacesDir, slug, name)),
  );
  return [
    ...files,
    ...copies.map((name) => join(root, name)),
    ...ofServers,
    // A package from another computer has its keys in clear, and what it has replaced had some too.
    layout.applicationDir,
    layout.migrationBackupDir,
    layout.importsDir,
    layout.replacedDir,
    layout.remotePublicTlsDir,
    layout.remoteTunnelTlsDir,
    layout.remoteTunnelDir,
  ];
}
