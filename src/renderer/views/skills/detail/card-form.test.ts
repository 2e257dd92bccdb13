/*
 * Checks that a routing card survives the way into the text fields and back, and how typed lists
 * are split up.
 */
import { expect, test } from "vitest";
import { cardFormOf, cardPatchOf } from "./card-form";

test("a card goes into the form and back", () => {
  // The last two keywords hold commas, so the form puts them in quotes and doubles the quotes
  // inside; reading must undo both.
  const card = {
    schemaVersion: 1,
    policy: { implicit: false },
    triggers: { keywords: ["周报", "weekly report", "Hi, team", '说"好，收到"'] },
    dependencies: { tools: ["WebSearch"], toolGroups: ["web"] },
  };
  // Lists that the card lacks come back as null, and `schemaVersion` is not part of a patch.
  expect(cardPatchOf(cardFormOf(card))).toEqual({
    policy: { implicit: false },
    triggers: { keywords: ["周报", "weekly report", "Hi, team", '说"好，收到"'], excludeKeywords: null },
    dependencies: { tools: ["WebSearch"], toolGroups: ["web"], mcpServers: null, commands: null },
  });
});

test("lists take the commas that people type, and what is empty is taken away", () => {
  const form = cardFormOf({});
  expect(cardPatchOf({ ...form, keywords: "周报, 月报，周报、 ;\n季报" }).triggers).toEqual({
    keywords: ["周报", "月报", "季报"],
    excludeKeywords: null,
  });
  // A card without a policy counts as implicit, which the patch writes as null.
  expect(cardPatchOf(form).policy).toEqual({ implicit: null });
});
