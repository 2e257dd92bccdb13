export { createProcessGuard, type ProcessGuard, type ProcessScope } from "./process-guard";
