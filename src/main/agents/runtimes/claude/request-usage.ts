/**
 * What each request has used, as its provider counts it. The program tells this only of its main agent, late, and not
 * at all of a turn that is stopped.
 */
import { Transform } from "node:stream";
import type { RunAllowance } from "@riziro/agent-core/contract";
import type { SDKTokenUsage } from "@riziro/shared/agent-messages";
import { countsOf, COUNTERS } from "./late-usage";

interface StreamEvent {
  type?: string;
  message?: { usage?: SDKTokenUsage };
  usage?: SDKTokenUsage;
  delta?: { stop_reason?: string | null };
}

const COUNTING = /^data:.*"type":\s*"message_(?:start|delta)"/;

/** The answer goes through unchanged. What it has counted is spent at once: nobody knows whether it comes to its end. */
export function countRequest(allowance: RunAllowance, modelId: string): Transform {
  const decoder = new TextDecoder();
  let line = "";
  let counted: SDKTokenUsage = {};

  function read(text: string): void {
    if (!COUNTING.test(text)) return;
    const event = parse(text.slice("data:".length));
    const usage = event.message?.usage ?? event.usage;
    const latest = { ...counted, ...countsOf(usage) };
    // Who finds at the end that all came from the cache says 0 for the rest, and means it.
    const areAllCached = (latest.cache_read_input_tokens ?? 0) > (counted.cache_read_input_tokens ?? 0);
    if (areAllCached && usage?.input_tokens === 0) latest.input_tokens = 0;
    const added = COUNTERS.map((counter) => [counter, (latest[counter] ?? 0) - (counted[counter] ?? 0)]);
    allowance.spend(Object.fromEntries(added) as SDKTokenUsage, {
      isWhole: Boolean(event.delta?.stop_reason),
      modelId,
    });
    counted = latest;
  }

  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      const lines = (line + decoder.decode(chunk, { stream: true })).split("\n");
      line = lines.pop()!;
      lines.forEach(read);
      done(null, chunk);
    },
  });
}

function parse(text: string): StreamEvent {
  try {
    return JSON.parse(text) as StreamEvent;
  } catch {
    return {};
  }
}
