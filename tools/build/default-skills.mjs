import { cp, rm } from "node:fs/promises";
import path from "node:path";
import { projectFolder } from "../setup/project.mjs";

/** They ship with the program, which looks for them beside the folder of its host. */
export async function copyDefaultSkills(place) {
  const target = path.join(projectFolder, place);
  await rm(target, { recursive: true, force: true });
  await cp(path.join(projectFolder, "default-skills"), target, { recursive: true });
}
