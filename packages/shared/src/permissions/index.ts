export { isReadOnlyCommandLine, READ_ONLY_COMMAND_PATTERNS } from "./command-line";
export { isReadOnlyGitCommand } from "./git-command";
export * from "./known-tools";
export * from "./permission-mode";
export { isReadOnlyPowerShellCommand } from "./powershell-command";
export { isReadOnlyShellCommand } from "./shell-command";
export { hasShellComposition, tokenizeShellWords } from "./shell-words";
