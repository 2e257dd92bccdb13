/** The pi runtime, inside the host. Its library loads nothing of the folder in which it works. */
export { createPiAdapter, type PiPorts } from "./adapter";
/** What its library knows of models, whoever runs them. */
export { findPrice } from "./model/prices";
export { resolvePiThinkingCapability as reasoningCapability } from "./model/reasoning";
export { createSubscriptionServices, type SubscriptionServices } from "./subscriptions";
