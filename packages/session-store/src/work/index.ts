export { createKeyedQueue, type KeyedQueue } from "./keyed-queue";
export { createSingleFlight, type SingleFlight } from "./single-flight";
export { createPace } from "./pace";
