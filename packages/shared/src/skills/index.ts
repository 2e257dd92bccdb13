export * from "./frontmatter";
export * from "./identity";
export * from "./manifest";
export * from "./validate-manifest";
export * from "./version-order";
