export * from "./capability";
export * from "./chat-thinking";
export * from "./effort-levels";
export { lowestEffortWireValue, type EncodingKind, type ReasoningEncoding } from "./reasoning-profile";
export { isMistralEffortModel, isMistralReasoningModel, resolveReasoningProfile } from "./model-families";
