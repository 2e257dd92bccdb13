// Speaks with model providers in their four wire protocols: whoever in the host asks a model itself does it here.

export { PICTURES_LEFT_OUT } from "./service-line/refused-pictures";
export { generateText } from "./generate-text";
export { describeFailure } from "./failure-message";
export {
  clientFor,
  openModel,
  type ChannelPorts,
  type ModelChannel,
  type ModelRoute,
  type OpenedModel,
} from "./model-access";
export { protocolAdapters } from "./protocols";
export { ollamaCatalog, type ModelCatalog } from "./protocols/catalog";
export type { ModelMessage, ModelRequest, ModelToolDefinition, ModelToolResult } from "./protocols";
export { serviceLine } from "./service-line";
export { readRefusal } from "./service-line/refusal";
export { describePage, isPage, WRONG_PROTOCOL } from "./service-line/foreign-text";
export { modelAsked, modelIn } from "./service-line/sent-text";
export { askForTitle, askOnce, type OneShotQuestion } from "./short-questions";
export type { EndReason, ModelToolCall, ReplyEvent } from "./stream/reply";
export { streamReply } from "./stream/stream-reply";
