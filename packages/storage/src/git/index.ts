/**
 * All git of the program. For our own repositories nothing of the person's configuration counts, and for theirs none of
 * the programs that a repository names.
 */
export { createGit, type Git, type GitRunResult, type HermeticOptions } from "./git";
export { gitFolderOf, sharedGitFolderOf } from "./git-folder";
export { COMMITTED, MOVED } from "./head-log";
export { namesProgram } from "./named-programs";
