export * from "./agent-runtimes";
export { stripContextBlocks } from "./context-blocks";
export * from "./delegation-tree";
export { describeRunFailure, noticeOfEnd } from "./run-end";
export { canSwitchAgentRuntime, describeChannelRuntimeMismatch } from "./runtime-choice";
export { normalizeAgentSessionRecord } from "./session-projection";
export * from "./session-record";
export { unsavedText } from "./unsaved-text";
export { describeRewind, haveSameEffect, withIncluded, withRenames } from "./rewind";
