import type { AgentStreamPayload } from "@riziro/shared/messages";

export type Middleware = (sessionId: string, payload: AgentStreamPayload, next: () => void) => void;

/** All that runs have to tell goes through here, at once and in the order in which it is told. */
export interface EventBus {
  use(middleware: Middleware): void;
  emit(sessionId: string, payload: AgentStreamPayload): void;
}

export function createEventBus(): EventBus {
  const middlewares: Middleware[] = [];
  return {
    use: (middleware) => void middlewares.push(middleware),
    emit(sessionId, payload) {
      const pass = (index: number): void => middlewares[index]?.(sessionId, payload, () => pass(index + 1));
      pass(0);
    },
  };
}
