/** A provider signs a model's thoughts, and refuses a conversation that brings back thoughts signed by another. */
export const THINKING_SIGNATURE_ERROR = {
  code: "thinking_signature_invalid",
  title: "思考内容无法沿用",
  message:
    "当前模型不接受这个会话里此前的思考内容，这通常发生在中途更换模型或渠道之后。请换回原来的模型，或在新对话中继续。",
} as const;

const REFUSED_SIGNATURE =
  /signature.{0,40}thinking|thinking.{0,60}signature|thought[ _]?signature|thinking.{0,60}blocks.{0,80}cannot be modified/i;

export function isThinkingSignatureError(...texts: (string | undefined)[]): boolean {
  return texts.some((text) => REFUSED_SIGNATURE.test(text ?? ""));
}
