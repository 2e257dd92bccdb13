interface RefusedContent<Message> {
  /** What to leave out for this model, once the whole conversation has been told. */
  readonly refused: ReadonlySet<Message>;
  readonly isInDoubt: boolean;
  said(message: Message): void;
  /** A model has begun to answer. False when what was said before stays in doubt. */
  answered(isThisModel: boolean): boolean;
  /** This model's service has refused to answer, for the content. */
  refuse(): void;
}

/**
 * With something among them that a model's service has refused for its content, it would refuse all that follows. Is told a
 * conversation in its order. Where another model has answered after a refusal, and this one refuses again, that may be for
 * what was said meanwhile.
 */
export function followRefusals<Message>(): RefusedContent<Message> {
  const refused = new Set<Message>();
  let doubtful: Message[] = [];
  let hasRefused = false;
  return {
    refused,
    get isInDoubt() {
      return doubtful.length > 0;
    },
    said: (message) => void doubtful.push(message),
    answered(isThisModel) {
      if (hasRefused && !isThisModel) return false;
      doubtful = [];
      hasRefused = false;
      return true;
    },
    refuse() {
      for (const message of doubtful) refused.add(message);
      hasRefused = true;
    },
  };
}
