export * from "./naming-window";
export * from "./title-texts";
