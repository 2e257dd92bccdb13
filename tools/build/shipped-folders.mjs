import { cp, rm } from "node:fs/promises";
import path from "node:path";
import { projectFolder } from "../setup/project.mjs";

/** Skills, skins and the way to the system's handwriting recognition ship with the program, which looks for them beside the folder of its host. */
export async function copyShippedFolders(place) {
  await Promise.all(
    ["default-skills", "skins", "pen-ocr"].map(async (name) => {
      const target = path.join(projectFolder, place, name);
      await rm(target, { recursive: true, force: true });
      await cp(path.join(projectFolder, name), target, { recursive: true });
    }),
  );
}
