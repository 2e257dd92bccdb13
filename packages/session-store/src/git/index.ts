export { createGit, type Git, type GitRunOptions, type GitRunResult, type HermeticOptions } from "./git";
