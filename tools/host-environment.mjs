import path from "node:path";

const isOfNpm = (folder) => folder.includes("node_modules") || folder.endsWith("node-gyp-bin");

/** Takes out what npm adds for its scripts: it must not reach the programs that Riziro starts for its user. */
export function removeNpmFrom(environment) {
  for (const [name, value] of Object.entries(environment)) {
    if (name.startsWith("npm_") || name === "INIT_CWD") delete environment[name];
    else if (name.toUpperCase() === "PATH") {
      const folders = value.split(path.delimiter).filter((folder) => !isOfNpm(folder));
      environment[name] = folders.join(path.delimiter);
    }
  }
  return environment;
}
