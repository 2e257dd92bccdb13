export * from "./capability";
export * from "./chat-thinking";
export * from "./effort-levels";
export {
  lowestEffortWireValue,
  type EffortMap,
  type EncodingKind,
  type ReasoningEncoding,
  type ReasoningProfile,
} from "./reasoning-profile";
export { isMistralEffortModel, isMistralReasoningModel, resolveReasoningProfile } from "./model-families";
