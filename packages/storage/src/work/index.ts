export { whenCalm } from "./calm";
export { createKeyedQueue, type KeyedQueue } from "./keyed-queue";
export { createLate } from "./late";
export { createSingleFlight } from "./single-flight";
export { createPace } from "./pace";
export { sideBySide } from "./side-by-side";
export { createSoon, finishSoon } from "./soon";
export { startThread, type Thread } from "./thread";
