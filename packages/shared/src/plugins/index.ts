/** What pages and host both know of plugins. `packages/plugin-api` has what their authors know too. */
export type * from "@riziro/plugin-api";
export * from "./page-line";
export * from "./permissions";
export * from "./placements";
