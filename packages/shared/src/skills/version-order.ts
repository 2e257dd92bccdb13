import { compareVersions, readVersion } from "../releases/versions";

export const isNewerSkillVersion = (candidate: string, recorded: string): boolean =>
  compareVersions(candidate, recorded) > 0;

/** The version that a change of this one gets. */
export function nextSkillVersion(version: string): string {
  const { numbers, before } = readVersion(version);
  const [major = 0, minor = 0, patch = 0] = numbers;
  return [major, minor, before ? patch : patch + 1].join(".");
}
