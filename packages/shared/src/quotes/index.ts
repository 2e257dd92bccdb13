export * from "./quoted-blocks";
