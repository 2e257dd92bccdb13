const REFUSED_SIGNATURE =
  /signature.{0,40}thinking|thinking.{0,60}signature|thought[ _]?signature|thinking.{0,60}blocks.{0,80}cannot be modified/i;

/** A provider signs a model's thoughts, and refuses a conversation that brings back thoughts signed by another. */
export const isThinkingSignatureError = (text: string): boolean => REFUSED_SIGNATURE.test(text);
