/*
 * Describes what the git code is given from outside: a lookup of git and a few members of Files.
 */
import type { Git } from "@riziro/storage/git";
import type { Files } from "../files";

export interface GitPorts {
  /** Undefined on a machine without git. */
  git(): Promise<Git | undefined>;
  files: Pick<
    Files,
    "repositoryReach" | "follow" | "followRepository" | "onChanged" | "worktreeSourcesOf" | "tellPersonWrites"
  >;
}
