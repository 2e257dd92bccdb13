import { useState } from "react";

/** What a test of a form's values has said. An answer about values that have changed meanwhile is none. */
export function useTestAnswer<Answer>(initial?: Answer) {
  const [{ edition, answer }, setState] = useState<{ edition: number; answer: Answer | undefined }>({
    edition: 0,
    answer: initial,
  });
  return {
    answer,
    async ask(question: () => Promise<Answer>): Promise<void> {
      setState((now) => ({ ...now, answer: undefined }));
      const found = await question();
      setState((now) => (now.edition === edition ? { edition, answer: found } : now));
    },
    /** For what has changed. */
    forget: () => setState((now) => ({ edition: now.edition + 1, answer: undefined })),
  };
}
