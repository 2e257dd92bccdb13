/** The pi runtime, inside the host. Its library loads nothing of the folder in which it works. */
export { createPiAdapter, type PiAdapter, type PiAdapterPorts } from "./adapter";
export { createSubscriptionServices, type SubscriptionServices } from "./subscriptions";
