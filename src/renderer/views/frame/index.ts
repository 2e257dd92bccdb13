export * from "./full-screen-frame";
export { AgentWorkspaceSwitcher } from "./workspace-switcher";
