export type * from "./face";
