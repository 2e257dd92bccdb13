export * from "./message-provenance";
