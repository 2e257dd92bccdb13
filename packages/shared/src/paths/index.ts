export * from "./safe-segment";
