/*
 * Finds the project's root from this module's place, whatever the working directory.
 */
import path from "node:path";

export const projectFolder = path.resolve(import.meta.dirname, "../..");
