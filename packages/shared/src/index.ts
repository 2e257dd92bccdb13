export * from "./core-target";
export * from "./messages";
export { columnName } from "./column-name";
export { diskReason, messageOf } from "./error-texts";
export { withoutAbsent, type EveryField } from "./fields";
export { asText, asTextOrNumber, foreignName, isRecord, isTime, parseJson } from "./foreign-input";
export { shellText } from "./shell-text";
export { textsIn } from "./texts-in";
export { startWatch } from "./watch";
