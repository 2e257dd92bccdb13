export * from "./home-directory";
export * from "./safe-segment";
export * from "./slug-key";
