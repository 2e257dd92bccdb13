/*
 * Checks how preferences order and hide the chat tools, and that an arrangement from
 * `withComposerTools` reads back unchanged through `orderComposerTools`.
 */
import { expect, test } from "vitest";
import { orderComposerTools, withComposerTools } from "./composer-tools";

const shown = (preferences: Parameters<typeof orderComposerTools>[1]) =>
  orderComposerTools("chat", preferences)
    .filter(({ isVisible }) => isVisible)
    .map(({ key }) => key)
    .join(" ");

// Model is a core tool and stays despite `visible: false`. Order 9 lies beyond places 0 to 6, -1
// before them, and NaN falls back to the tool's own place, 4.
test.each([
  [undefined, "model attach thinking speech tools context clear"],
  [{ model: { visible: false }, tools: { visible: false } }, "model attach thinking speech context clear"],
  [
    { model: { order: 9 }, clear: { order: -1 }, tools: { order: NaN } },
    "clear attach thinking speech tools context model",
  ],
])("the preferences %j", (chat, keys) => expect(shown(chat && { chat })).toBe(keys));

test("a new arrangement leaves the other composer as it was", () => {
  const agent = { preset: { visible: false, order: 3 } };
  const tools = orderComposerTools("chat", {}).reverse();
  const preferences = withComposerTools({ agent, chat: { earlier: { order: 7 } } }, "chat", tools);
  expect(shown(preferences)).toBe("clear context tools speech thinking attach model");
  // `earlier` is not a listed tool, yet its entry must survive.
  expect(preferences).toMatchObject({ agent, chat: { earlier: { order: 7 } } });
});
