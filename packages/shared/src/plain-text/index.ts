export { plainTextOf } from "./plain-text";
export { shownTextOf } from "./shown-text";
