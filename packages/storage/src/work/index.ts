export { createKeyedQueue, type KeyedQueue } from "./keyed-queue";
export { createLate, type Late } from "./late";
export { createSingleFlight, type SingleFlight } from "./single-flight";
export { createPace } from "./pace";
