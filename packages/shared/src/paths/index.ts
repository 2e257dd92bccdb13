export * from "./safe-segment";
export * from "./slug-key";
