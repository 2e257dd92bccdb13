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
  ".netrc",
  ".npmrc",
  ".pgpass",
  ".pypirc",
  ".my.cnf",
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
  ...[".mozilla", ".thunderbird"],
  ...["google-chrome", "chromium", "microsoft-edge", "BraveSoftware", "vivaldi", "opera"].map(
    (name) => `.config/${name}`,
  ),
  ...["firefox", "chromium", "brave", "opera", "thunderbird", "bitwarden", "keepassxc"].map((name) => `snap/${name}`),
  ...[
    "org.mozilla.firefox",
    "org.mozilla.Thunderbird",
    "org.chromium.Chromium",
    "com.google.Chrome",
    "com.microsoft.Edge",
    "com.brave.Browser",
    "com.vivaldi.Vivaldi",
    "com.opera.Opera",
    "com.bitwarden.desktop",
    "org.keepassxc.KeePassXC",
  ].map((name) => `.var/app/${name}`),
  ...["Google/Chrome", "Firefox", "BraveSoftware", "Microsoft Edge"].map(
    (name) => `Library/Application Support/${name}`,
  ),
  ...["Library/Cookies", "Library/Thunderbird"],
  ...["Google/Chrome", "Microsoft/Edge", "BraveSoftware"].map((name) => `AppData/Local/${name}`),
  ...["Mozilla", "Thunderbird"].map((name) => `AppData/Roaming/${name}`),
];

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

/** The real paths of all that is secret, here and in the person's home folder. */
export async function findSecretPlaces(configRoot: string, home: string): Promise<string[]> {
  return realPathsOf([...inHome.map((path) => join(home, path)), ...(await ownSecrets(configRoot))]);
}

async function ownSecrets(root: string): Promise<string[]> {
  const secrets = Object.values(rootPlaces).flatMap((place: RootPlace) => (place.holdsKeys ? [place.path] : []));
  // Copies lie beside them: backups, and damaged ones that were set aside.
  const copies = (await readdir(root).catch(() => [])).filter((name) =>
    secrets.some((secret) => name.includes(secret)),
  );
  const workspacesDir = rootPlaces.agentWorkspacesDir.path;
  const workspaces = await readdir(join(root, workspacesDir)).catch(() => []);
  const ofServers = workspaces.flatMap((slug) =>
    ["mcp.json", "mcp.json.bak"].map((name) => join(workspacesDir, slug, name)),
  );
  return [...secrets, ...copies, ...ofServers].map((path) => join(root, path));
}
