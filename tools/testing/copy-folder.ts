import { cpSync } from "node:fs";

/**
 * With a filter Node.js goes from file to file. Its quicker way ends the whole process at a folder that goes meanwhile, and on
 * Windows at a Chinese name.
 */
export const copyFolder = (from: string, to: string, { preserveTimestamps = false } = {}): void =>
  cpSync(from, to, { recursive: true, preserveTimestamps, filter: () => true });
