export { isDangerousCommand, rememberableProgram } from "./command-danger";
export { readCommandLine, type ReadingStep } from "./command-line";
export { isReadOnlyGitCommand } from "./git-command";
export * from "./known-tools";
export * from "./permission-mode";
export { isReadOnlyPowerShellCommand } from "./powershell-command";
export { HELD_FOR_INSTRUCTIONS, REFUSED_BY_PERSON } from "./refusal";
export type { PathUse, Reach } from "./shell-command";
export { hasShellComposition, tokenizeShellWords } from "./shell-words";
