export * from "./draft-chips";
export * from "./mentions";
export * from "./quoted-blocks";
export * from "./quote";
