export { createPiAdapter, type PiAdapter, type PiAdapterPorts } from "./adapter";
export { createSubscriptionServices, type SubscriptionServices } from "./subscriptions";
