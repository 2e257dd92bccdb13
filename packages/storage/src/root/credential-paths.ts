/*
 * Names the places where secrets lie: a fixed list under the home folder, the places in the
 * application's own root that are marked as holding keys, and the server settings of workspaces
 * and projects. It gathers paths and does not open the secret files; the one file it reads is the
 * index of workspaces, to learn the roots of projects. The settings in project folders are a
 * search of their own and not part of findSecretPlaces, so whoever needs both has to call both.
 * Folders that cannot be read count as empty.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { realPathsOf } from "../files";
import { layoutOf } from "./layout";
import { rootPlaces, type RootPlace } from "./places";

/** Keys, passwords, and what people are signed in with. The list is the same on every system. */
const inHome = [
  ".ssh",
  ".gnupg",
  ".aws",
  ".azure",
  ".kube",
  ".docker",
  ".config/containers/auth.json",
  ".netrc",
  ".npmrc",
  ".pgpass",
  ".pypirc",
  ".my.cnf",
  ".msmtprc",
  ".smbcredentials",
  ".subversion/auth",
  ".git-credentials",
  ".config/git/credentials",
  ".config/gh",
  ".config/glab-cli",
  ".config/gcloud",
  ".config/rclone",
  ".cargo/credentials",
  ".cargo/credentials.toml",
  ".gem/credentials",
  ".composer/auth.json",
  ".config/composer/auth.json",
  ".m2/settings.xml",
  ".m2/settings-security.xml",
  ".gradle/gradle.properties",
  ".terraform.d/credentials.tfrc.json",
  ".vault-token",
  ".aliyun",
  ".tccli",
  ".ossutilconfig",
  ".cos.conf",
  ".hcloud",
  ".oci",
  ".s3cfg",
  ".boto",
  ".databrickscfg",
  ".config/doctl",
  ".qshell",
  ".fly",
  ".config/netlify",
  ".wrangler",
  ".config/.wrangler",
  ".local/share/com.vercel.cli",
  "Library/Application Support/com.vercel.cli",
  "AppData/Roaming/com.vercel.cli",
  ".config/sops/age",
  "Library/Application Support/sops/age",
  "AppData/Roaming/sops/age",
  ".config/hub",
  ".huggingface",
  ".cache/huggingface/token",
  ".kaggle",
  ".modelscope/credentials",
  // Logins that are kept by programs for files, databases and chats.
  ".filezilla",
  ".config/filezilla",
  "AppData/Roaming/FileZilla",
  ...[".local/share", "Library", "AppData/Roaming"].map(
    (data) => `${data}/DBeaverData/workspace6/General/.dbeaver/credentials-config.json`,
  ),
  ".local/share/TelegramDesktop/tdata",
  ".var/app/org.telegram.desktop/data/TelegramDesktop/tdata",
  "snap/telegram-desktop",
  "Library/Application Support/Telegram Desktop/tdata",
  "AppData/Roaming/Telegram Desktop/tdata",
  ...[".config", "Library/Application Support", "AppData/Roaming"].flatMap((settings) =>
    ["Code", "Cursor", "VSCodium"].flatMap((editor) =>
      ["state.vscdb", "state.vscdb.backup"].map((name) => `${settings}/${editor}/User/globalStorage/${name}`),
    ),
  ),
  // People type keys into their shells, and these keep every line.
  ".bash_history",
  ".zsh_history",
  ".zhistory",
  ".local/share/fish/fish_history",
  ".local/share/powershell/PSReadLine",
  "AppData/Roaming/Microsoft/Windows/PowerShell/PSReadLine",
  ".python_history",
  ".node_repl_history",
  ".psql_history",
  ".mysql_history",
  ".rediscli_history",
  // Of other agents.
  ".claude",
  ".claude.json",
  ".claude.json.backup",
  ".codex",
  ".gemini",
  ".qwen",
  ".config/github-copilot",
  ".local/share/opencode/auth.json",
  // Keyrings and wallets.
  ".password-store",
  ".local/share/keyrings",
  ".local/share/kwalletd",
  ".config/keepassxc",
  ".config/Bitwarden",
  ".config/1Password",
  ".config/op",
  ".bitcoin",
  ".electrum",
  ".ethereum",
  ".config/Exodus",
  ".config/solana",
  "Library/Keychains",
  // Browsers and mail, also as snap and Flatpak.
  ".mozilla",
  ".thunderbird",
  ".config/google-chrome",
  ".config/chromium",
  ".config/microsoft-edge",
  ".config/BraveSoftware",
  ".config/vivaldi",
  ".config/opera",
  "snap/firefox",
  "snap/chromium",
  "snap/brave",
  "snap/opera",
  "snap/thunderbird",
  "snap/bitwarden",
  "snap/keepassxc",
  ".var/app/org.mozilla.firefox",
  ".var/app/org.mozilla.Thunderbird",
  ".var/app/org.chromium.Chromium",
  ".var/app/com.google.Chrome",
  ".var/app/com.microsoft.Edge",
  ".var/app/com.brave.Browser",
  ".var/app/com.vivaldi.Vivaldi",
  ".var/app/com.opera.Opera",
  ".var/app/com.bitwarden.desktop",
  ".var/app/org.keepassxc.KeePassXC",
  "Library/Application Support/Google/Chrome",
  "Library/Application Support/Firefox",
  "Library/Application Support/BraveSoftware",
  "Library/Application Support/Microsoft Edge",
  "Library/Cookies",
  "Library/Thunderbird",
  "AppData/Local/Google/Chrome",
  "AppData/Local/Microsoft/Edge",
  "AppData/Local/BraveSoftware",
  "AppData/Roaming/Mozilla",
  "AppData/Roaming/Thunderbird",
];

/** The servers of a workspace come with their keys. Takes a real path. */
export const isServerSettings = (path: string): boolean =>
  /[\\/](agent-workspaces[\\/][^\\/]+|\.riziro)[\\/]mcp(\.local)?\.json[^\\/]*$/i.test(path);

/** With their copies: backups, and damaged ones that were set aside. */
async function serverSettingsIn(folders: readonly string[]): Promise<string[]> {
  // All folders are read at the same time, and the results keep the order of the folders.
  const found = folders.map(async (folder) => {
    // Caught for each folder by itself, so one that is missing does not cost the findings of the
    // others.
    const names = await readdir(folder).catch(() => []);
    // Joined before the filter, because the pattern also looks at the parent folder. In .riziro,
    // "mcp.json", "mcp.local.json" and "mcp.json.bak" are found; in a folder that is neither
    // .riziro nor inside agent-workspaces, none of them is.
    return names.map((name) => join(folder, name)).filter(isServerSettings);
  });
  return (await Promise.all(found)).flat();
}

/** Those that lie in the folders of projects. */
export async function findProjectServerSettings(configRoot: string): Promise<string[]> {
  // The roots are picked out by pattern instead of parsing the whole, so a list that breaks off
  // still gives those before the break: {"rootPath":"/a/b"},{"rootPa yields /a/b. The match keeps
  // its quotes, so that JSON.parse can undo escapes such as the doubled backslashes of Windows
  // paths. An unreadable list yields no roots.
  const list = await readFile(layoutOf(configRoot).agentWorkspacesIndexPath, "utf8").catch(() => "{}");
  // A damaged list is somebody else's to tell.
  const roots = [...list.matchAll(/"rootPath"\s*:\s*("(?:[^"\\]|\\.)*")/g)].map(
    ([, path]) => JSON.parse(path!) as string,
  );
  // Only the .riziro folder directly in a project's root is searched, not those deeper down.
  return realPathsOf(await serverSettingsIn(roots.map((root) => join(root, ".riziro"))));
}

/** The real paths of all that is secret, here and in the person's home folder. */
export async function findSecretPlaces(configRoot: string, home: string): Promise<string[]> {
  // The home list goes in whole, whatever the system and whether or not a path exists. Its entries
  // use forward slashes, which join turns into the separators of the system.
  return realPathsOf([...inHome.map((path) => join(home, path)), ...(await ownSecrets(configRoot))]);
}

/**
 * Brings together three kinds: the marked places, files in the root whose names contain one of
 * theirs, and the server settings of each workspace.
 */
async function ownSecrets(root: string): Promise<string[]> {
  // These paths are relative to the root. For a place "x.json" the search for copies finds
  // "x.json.bak" but also "x.json" itself, so a path can appear twice in the result. It compares
  // only names that lie directly in the root.
  const secrets = Object.values(rootPlaces).flatMap((place: RootPlace) => (place.holdsKeys ? [place.path] : []));
  // Copies lie beside these too.
  const copies = (await readdir(root).catch(() => [])).filter((name) =>
    secrets.some((secret) => name.includes(secret)),
  );
  // isServerSettings knows this folder by the name agent-workspaces, so a change of the path has
  // to be made in its pattern too.
  const workspacesDir = join(root, rootPlaces.agentWorkspacesDir.path);
  const workspaces = await readdir(workspacesDir).catch(() => []);
  // A stray file among the workspaces does no harm: it cannot be listed as a folder and counts as
  // empty.
  const ofServers = await serverSettingsIn(workspaces.map((slug) => join(workspacesDir, slug)));
  // Places and copies are still relative and get the root in front here; the server settings
  // already carry their full path.
  return [...secrets.concat(copies).map((path) => join(root, path)), ...ofServers];
}
