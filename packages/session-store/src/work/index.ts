export { createKeyedQueue, type KeyedQueue } from "./keyed-queue";
export { createRetries, type Retries } from "./retries";
export { createSingleFlight, type SingleFlight } from "./single-flight";
