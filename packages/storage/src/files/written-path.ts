import { homedir } from "node:os";
import { resolve } from "node:path";
import { expandHomeDirectory, withDriveLetter } from "@riziro/shared/paths";

/** Where a path leads that a person, a model or a shell has written in this folder. */
export const writtenPath = (folder: string, path: string, homeDir = homedir()): string =>
  resolve(folder, withDriveLetter(expandHomeDirectory(path, homeDir), process.platform));
