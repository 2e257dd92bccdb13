import { join } from "node:path";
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

/** Files and folders that hold keys and sign-ins. The list is the same on every system. */
export function getProtectedCredentialPaths(configRoot: string, home: string): string[] {
  const { accountTokensPath, remoteTokenPath, channelsPath, sdkConfigDir } = layoutOf(configRoot);
  return [...inHome.map((path) => join(home, path)), accountTokensPath, remoteTokenPath, channelsPath, sdkConfigDir];
}
