/** New versions: their numbers, and the form of their data. */
export { compareVersions, isForEverybody, isInternal, isPrerelease, newerFirst } from "./versions";

/**
 * The form of what lies in a person's data folder. It rises when the version before could not read it any more. Such a
 * version converts nothing before the folder is marked with it, which happens once its window has been seen: until then
 * the one before may take its place again.
 */
export const DATA_FORMAT = 1;
