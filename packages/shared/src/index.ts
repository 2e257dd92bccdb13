export * from "./core-target";
export * from "./messages";
export { asText } from "./as-text";
export { diskReason } from "./disk-reason";
export { isRecord } from "./is-record";
export { messageOf } from "./message-of";
export { parseJson } from "./parse-json";
export { isTime } from "./is-time";
export { startWatch } from "./watch";
