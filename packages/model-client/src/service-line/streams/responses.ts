/** OpenAI's newer protocol. Some tell a text only when it is whole, and some everything only in the end. */
import { asText, isRecord } from "@riziro/shared";
import type { Sent } from "../sent-text";
import { createIds, type JsonRecord, type Translator } from ".";

const recordsIn = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);

export function translateResponses(sent: Sent): Translator {
  const idFor = createIds(sent);
  /** Calls that are not whole yet. Some services give all items one place, or several calls one id. */
  const openCalls: { place: unknown; given: string; id: string }[] = [];
  /** Parts of texts that are not whole yet, by their places in the reply, whose words have come. */
  const spoken = new Set<string>();
  // Finished items in the order they came, with the ids they were told under. They become the
  // output if `end` has to complete the response.
  const items: JsonRecord[] = [];
  let begun = 0;
  let isOver = false;

  // Tells a whole text as one delta, unless words of that part have come before. A text at place
  // 1, part 0 has the key "1 0": told at `output_text.done`, it is not repeated when its item is
  // done. A missing place or part counts as 0.
  function speak(place: unknown, part: unknown, text: unknown): JsonRecord[] {
    const key = `${String(place ?? 0)} ${String(part ?? 0)}`;
    if (spoken.has(key) || !asText(text)) return [];
    spoken.add(key);
    return [{ type: "response.output_text.delta", output_index: place ?? 0, content_index: part ?? 0, delta: text }];
  }

  // The start and the end of a call must carry the same id. Say two calls start at place 0, both
  // as "a", which is not in use yet: the first keeps "a", the second gets a new id. The first "a"
  // that is done takes the first entry and removes it, so the next one finds the second.
  function withCallId(event: JsonRecord): JsonRecord {
    const { type, item, output_index: place } = event;
    if (!isRecord(item) || item["type"] !== "function_call") return event;
    const given = asText(item["call_id"]);
    const isWhole = type === "response.output_item.done";
    const there = isWhole ? openCalls.filter((call) => call.place === place) : [];
    // Where a call ends under another id than it began with, the oldest open one at its place is
    // taken.
    const known = there.find((call) => call.given === given) ?? there[0];
    const id = known?.id ?? idFor(given);
    if (known) openCalls.splice(openCalls.indexOf(known), 1);
    else if (!isWhole) openCalls.push({ place, given, id });
    return id === given ? event : { ...event, item: { ...item, call_id: id } };
  }

  // The words go before the event that ends the item. Afterwards the keys of its parts are
  // forgotten, or the text of a later item at the same place would be held for told.
  function finishItem(said: JsonRecord): JsonRecord[] {
    const event = withCallId(said);
    const item = isRecord(event["item"]) ? event["item"] : {};
    items.push(item);
    const place = event["output_index"];
    const parts = item["type"] === "message" ? recordsIn(item["content"]) : [];
    const words = parts.flatMap((part, index) => speak(place, index, part["text"] ?? part["refusal"]));
    parts.forEach((_, index) => spoken.delete(`${String(place ?? 0)} ${index}`));
    return [...words, event];
  }

  // The item starts without content, because `finishItem` tells its texts as deltas.
  function tell(item: JsonRecord, place: number): JsonRecord[] {
    const begin = item["type"] === "message" ? { ...item, content: [] } : item;
    return [
      withCallId({ type: "response.output_item.added", output_index: place, item: begin }),
      ...finishItem({ type: "response.output_item.done", output_index: place, item }),
    ];
  }

  // The output is told item by item only if nothing of it has come before, else it would all be
  // there twice. One message with "Hi" becomes its start, a delta, its end, and then the closing
  // event.
  function finish(event: JsonRecord): JsonRecord[] {
    isOver = true;
    const response = isRecord(event["response"]) ? event["response"] : {};
    const untold = begun === 0 && items.length === 0 && spoken.size === 0 ? recordsIn(response["output"]) : [];
    return [...untold.flatMap(tell), event];
  }

  return {
    read(event) {
      const { type, output_index: place, content_index: part, text, status } = event;
      switch (type) {
        case undefined: {
          // A reply that comes at once.
          if (!Array.isArray(event["output"])) return [event];
          const end = status === "incomplete" ? "response.incomplete" : "response.completed";
          return finish({ type: end, response: event });
        }
        case "response.output_item.added":
          begun++;
          return [withCallId(event)];
        case "response.output_text.delta":
        case "response.refusal.delta":
          // Marks the part as spoken, so that its whole text, which comes later, is not told
          // again.
          spoken.add(`${String(place ?? 0)} ${String(part ?? 0)}`);
          return [event];
        case "response.output_text.done":
          return [...speak(place, part, text), event];
        case "response.output_item.done":
          return finishItem(event);
        case "response.completed":
        case "response.incomplete":
          return finish(event);
        default:
          return [event];
      }
    },
    isOver: () => isOver,
    end(manner) {
      // Completes the response only if at least one item is finished and none that began is still
      // missing: with two begun and one done, nothing is added. Nor is it for a model known to say
      // when it ends.
      if (isOver || manner === "cut" || items.length === 0 || items.length < begun) return [];
      isOver = true;
      return [{ type: "response.completed", response: { status: "completed", output: items } }];
    },
  };
}
