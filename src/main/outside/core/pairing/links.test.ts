/*
 * Runs a link from the command line through to the dialogs shown and the pairings made. Each row
 * gives the link, the button pressed, whether the Core is known, and the expected titles and
 * number of pairings.
 */
import { writeInvitationLink, type CoreInvitation } from "@riziro/shared/core";
import { expect, test, vi } from "vitest";
import { createPairingLinks } from "./links";

const invitation: CoreInvitation = {
  version: 1,
  coreId: "studio",
  name: "工作室 (二楼)",
  endpoints: ["https://10.0.0.2:4040/"],
  pin: { algorithm: "spki-sha256", value: `sha256/${"A".repeat(43)}=` },
  invitationToken: "t".repeat(43),
  expiresAt: Date.now() + 60_000,
};
const link = writeInvitationLink(invitation);
const expired = writeInvitationLink({ ...invitation, expiresAt: Date.now() - 1 });

test.each([
  ["the person agrees", link, 0, false, ["配对 Core"], 1],
  ["the person closes the question", link, 1, false, ["配对 Core"], 0],
  ["that Core is paired already", link, 1, true, [], 1],
  ["the invitation has expired", expired, 0, false, ["配对链接无效"], 0],
  ["it holds no invitation", "riziro://core/pair?invitation=x", 0, false, ["配对链接无效"], 0],
])("%s", async (_, given, answer, isKnown, boxes, pairings) => {
  const titles: string[] = [];
  const pair = vi.fn(async () => ({ coreId: "studio" }) as never);
  const links = createPairingLinks({
    dialogs: { showMessage: async ({ title }) => (titles.push(title), answer) },
    window: () => undefined,
    isPaired: () => isKnown,
    pair,
  });
  // The link is given twice, yet each row expects at most one dialog and one pairing: links that
  // wait are kept in a set.
  links.hear({ args: ["--hidden", given, given] });
  expect(titles).toEqual([]);
  links.begin();
  // Lets the pending promises settle first, because begin does not return anything to wait for.
  await new Promise(setImmediate);
  expect(titles).toEqual(boxes);
  expect(pair).toHaveBeenCalledTimes(pairings);
});
