import { cp, readdir, rm } from "node:fs/promises";
import path from "node:path";
import { projectFolder } from "../setup/project.mjs";

/** What ships with the program lies beside the folder of its host, where the host looks for it. */
export async function copyShippedFolders(place) {
  const source = path.join(projectFolder, "shipped");
  await Promise.all(
    (await readdir(source)).map(async (name) => {
      const target = path.join(projectFolder, place, name);
      await rm(target, { recursive: true, force: true });
      await cp(path.join(source, name), target, { recursive: true });
    }),
  );
}
