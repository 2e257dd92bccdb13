export * from "./run-prompts";
