// What a run and a runtime know of each other. A run never asks which runtime it drives.

export type * from "./adapter";
export type * from "./permission";
export type * from "./query";
export type * from "./transcript";
export * from "./tool";
export * from "./background";
