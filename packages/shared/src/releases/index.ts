/** New versions: their numbers, what a release says of itself, and how an update server offers it. */
export { compareVersions, isForEverybody, isInternal, isPrerelease, newerFirst } from "./versions";
export {
  feedFileFor,
  feedSchema,
  offeredReleaseSchema,
  releaseSchema,
  type OfferedRelease,
  type Release,
  type ReleasePart,
} from "./release";

/**
 * The form of what lies in a person's data folder. It rises when the version before could not read it any more. Such a
 * version converts nothing before the folder is marked with it, which happens once its window has been seen: until then
 * the one before may take its place again.
 */
export const DATA_FORMAT = 1;
