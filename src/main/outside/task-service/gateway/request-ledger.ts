/** While a request is being accepted, the same one is refused; afterwards the store knows it. */
import { ProtocolError } from "../protocol/protocol-error";

export function createRequestLedger() {
  const inFlight = new Set<string>();
  return {
    async whileAccepting<Result>(requestId: string, accept: () => Promise<Result>): Promise<Result> {
      if (inFlight.has(requestId)) {
        const message = `请求 ${requestId} 正在执行中，请勿并发重试`;
        throw new ProtocolError("DUPLICATE_REQUEST_IN_FLIGHT", message, { retryable: true });
      }
      inFlight.add(requestId);
      try {
        return await accept();
      } finally {
        inFlight.delete(requestId);
      }
    },
  };
}
