export * from "./channel-protocol";
export * from "./table";
